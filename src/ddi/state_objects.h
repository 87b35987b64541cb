#pragma once

#include <cstddef>

#include "base/handle.h"

// How the runtime describes state objects: ray-tracing pipelines, and collections of their parts.

namespace ddi {

struct StateSubobject {
    // The comments tell what `description` points to.
    enum Type : u32 {
        Configuration = 0,               // u32 flags
        GlobalRootSignature = 1,         // its handle
        LocalRootSignature = 2,          // its handle
        NodeMask = 3,                    // u32
        ShaderLibrary = 5,               // ShaderLibraryDescription
        ExistingCollection = 6,          // ExistingCollectionDescription
        ShaderConfiguration = 9,         // RayTracingShaderConfiguration
        PipelineConfiguration = 10,      // RayTracingPipelineConfiguration
        HitGroup = 11,                   // HitGroupDescription
        ShaderExportSummary = 0x100000,  // ShaderExportSummaryDescription
    };
    Type type;
    const void* description;
};
static_assert(sizeof(StateSubobject) == 16);

struct StateObjectDescription {
    u32 type;
    u32 subobjectCount;
    const StateSubobject* subobjects;
};

struct AddToStateObjectArguments {
    StateObjectDescription addition;
    const BRIVO::HandleRecord* grownFrom;
};

struct ExportDescription {
    const char16_t* name;
    const char16_t* rename;  // may be null
    u32 flags;
};
static_assert(sizeof(ExportDescription) == 24);

struct ExportList {
    u32 count;
    const ExportDescription* exports;
};

struct ShaderLibraryDescription {
    const u32* code;  // the second word is its length in words
    ExportList exports;
};

struct ExistingCollectionDescription {
    const BRIVO::HandleRecord* collection;
    ExportList exports;
};

struct RayTracingShaderConfiguration {
    u32 payloadBytes;
    u32 attributeBytes;
};

struct RayTracingPipelineConfiguration {
    u32 maxRecursionDepth;
    u32 flags;  // from interface 70 on
};

// Shaders that the group does not have are null.
struct HitGroupDescription {
    const char16_t* name;
    u32 type;
    const char16_t* anyHit;
    const char16_t* closestHit;
    const char16_t* intersection;
    u32 flags;
};
static_assert(sizeof(HitGroupDescription) == 48);

struct ShaderExportSummaryDescription {
    struct Export {
        const char16_t* names[2];
        u32 subobjectCount;
        const StateSubobject* const* subobjects;
        u32 flags;
    };
    u32 count;
    const Export* exports;
    u32 flags;
};
static_assert(sizeof(ShaderExportSummaryDescription::Export) == 40 &&
              offsetof(ShaderExportSummaryDescription, flags) == 16);

}  // namespace ddi

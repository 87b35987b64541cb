#pragma once

#include <cstddef>

#include "ddi/library_reference.h"

// How the runtime describes root signatures. In version 1.0, which interface 2 uses, ranges have no flags,
// and the flags of root views mean nothing: descriptors and data may change until they are read.

namespace ddi {

struct DescriptorRangeType {
    enum : u32 { ShaderResources, UnorderedAccess, ConstantBuffers, Samplers };
};

// Flags of ranges and of root views: what may change once they are bound.
inline constexpr u32 DescriptorsAreVolatile = 1;  // only for ranges
inline constexpr u32 DataIsVolatile = 2;
inline constexpr u32 DataIsStatic = 8;

struct DescriptorRange {
    u32 type;
    u32 count;
    u32 firstRegister;
    u32 registerSpace;
    u32 flags;
    u32 tableOffset;  // in descriptors
};
static_assert(sizeof(DescriptorRange) == 24);

struct DescriptorRangeV1 {
    u32 type;
    u32 count;
    u32 firstRegister;
    u32 registerSpace;
    u32 tableOffset;
};
static_assert(sizeof(DescriptorRangeV1) == 20);

template <class Range>
struct BasicRootParameter {
    enum Type : u32 {
        DescriptorTable,
        Constants,
        ConstantBufferView,
        ShaderResourceView,
        UnorderedAccessView
    };
    struct Table {
        u32 rangeCount;
        const Range* ranges;
    };
    struct RegisterUse {
        u32 shaderRegister;
        u32 registerSpace;
        u32 extra;  // the number of constants, or the flags of a root view
    };

    u32 type;
    union {
        Table table;
        RegisterUse use;
    };
    u32 visibility;
};
using RootParameter = BasicRootParameter<DescriptorRange>;
using RootParameterV1 = BasicRootParameter<DescriptorRangeV1>;
static_assert(sizeof(RootParameter) == 32 && offsetof(RootParameter, use) == 8 &&
              offsetof(RootParameter, visibility) == 24);

struct StaticSampler {
    u32 filter;
    u32 addressU;
    u32 addressV;
    u32 addressW;
    f32 mipLodBias;
    u32 maxAnisotropy;
    u32 comparisonFunction;
    u32 borderColor;  // StaticBorderColor
    f32 minLod;
    f32 maxLod;
    u32 shaderRegister;
    u32 registerSpace;
    u32 visibility;
};
static_assert(sizeof(StaticSampler) == 52);

struct StaticBorderColor {
    enum : u32 { TransparentBlack, OpaqueBlack, OpaqueWhite };
};

template <class Range>
struct BasicRootSignatureDescription {
    u32 parameterCount;
    const BasicRootParameter<Range>* parameters;
    u32 samplerCount;
    const StaticSampler* samplers;
    u32 flags;
};
using RootSignatureDescription = BasicRootSignatureDescription<DescriptorRange>;
using RootSignatureDescriptionV1 = BasicRootSignatureDescription<DescriptorRangeV1>;

struct CreateRootSignatureArguments {
    u32 version;
    const RootSignatureDescription* description;
    u32 nodeMask;
    LibraryReference library;
};

struct OlderCreateRootSignatureArguments {  // interface 2
    const RootSignatureDescriptionV1* description;
    u32 nodeMask;
};

}  // namespace ddi

#pragma once

#include <array>

#include "base/bytes.h"
#include "ddi/resources.h"
#include "siblings/skm.h"

namespace BRIVO {

struct Device;
struct HardwareSwitches;

// The auxiliary surfaces that a resource may have.
struct AuxSurface {
    enum : u32 { HierarchicalDepth, Stencil, Compression, ClearColor, Count };
};

// The auxiliary surfaces that a resource has, and their kinds.
struct AuxMask {
    static constexpr u32 HierarchicalDepth = 1;
    static constexpr u32 Stencil = 2;
    static constexpr u32 MultisampleControl = 4;
    static constexpr u32 FastClear = 8;
    static constexpr u32 Lossless = 16;
    static constexpr u32 InsideMain = 32;  // compression and clear color have no memory of their own
    static constexpr u32 ClearColor = 64;
    static constexpr u32 Compressed = MultisampleControl | FastClear | Lossless;
};

struct LayoutOptions {
    bool isKept = false;  // a resource keeps the layout; else only its size is needed
    bool isReserved = false;
    bool isPlaced = false;  // even if the description names no buffer yet
    bool isPresentable = false;
    bool allowsAuxiliaries = true;  // other than the stencil
    bool allowsCompression = true;  // of colors; depth buffers keep their hierarchical depth
    bool allowsLosslessCompression = true;
    bool isProtected = false;
    u32 protection = 0;  // the video module's number of the protected session
};

// An auxiliary surface in a request.
struct LayoutRequestSlot {
    siblings::SkmLayoutDescription description;
    bool isPresent = false;
    bool isInsideMain = false;
};

// What the memory-layout module is asked to lay out for one resource. To save time, the descriptions of
// absent surfaces are never written: most resources have a single surface.
struct LayoutRequest {
    LayoutRequest() : main{} {}

    siblings::SkmLayoutDescription main;
    siblings::SkmLayoutDescription plane;  // all planes besides the main surface look the same
    u32 planeCount = 0;
    std::array<LayoutRequestSlot, AuxSurface::Count> auxiliaries;
    u32 auxMask = 0;
    u32 textureLayout = 0;  // as the runtime asked for it
};

// Whether textures of this format can have lossless compression.
bool SuitsLosslessCompression(ddi::Format format);

LayoutRequest RequestLayout(const Device& device, const ddi::ResourceDescription& description,
                            const LayoutOptions& options);

// For copies from or to a buffer: its content as rows of texels, or as plain bytes.
LayoutRequest RequestLinearImage(ddi::Format format, u32 width, u32 height);
LayoutRequest RequestLinearBytes(u64 width, u32 height);

// Rounds the height of a tiled surface up to whole tiles if the surface is marked for that and the GPU needs
// it. No resource is marked.
void RoundSurfaceFieldTo32(const HardwareSwitches& switches, siblings::SkmLayoutDescription& description);

}  // namespace BRIVO

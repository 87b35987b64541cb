#pragma once

#include "base/failure.h"
#include "ddi/resources.h"
#include "gpu/commands/graphics.h"
#include "gpu/surface_state.h"

namespace BRIVO {

class Resource;

// The descriptors of render targets and depth buffers: GPU state that command lists copy when the view is
// bound, and what clears need to know. New ones are null views.

// Whether a texture can be fast-cleared through a view. That works through views of one format only.
enum class FastClears : u8 {
    None,
    ThroughView,
    // Only through views of another format. Their fast clears are resolved before a draw through this view.
    ThroughOtherFormats,
};

// These lie 82 bytes apart, so their fields are unaligned: copy what you need, and never point to a field.
struct [[gnu::packed]] RenderTargetViewDescriptor {
    std::array<u32, 16> surface = SurfaceStateDescriptor().dwords;
    u64 auxStateAddress = 0;  // of the AuxStateRecord; 0 if the view does not use it
    const Resource* resource = nullptr;
    bool coversResource = false;  // the view has mip 0 and every slice
    FastClears fastClears = FastClears::None;
};
static_assert(sizeof(RenderTargetViewDescriptor) == 82);

struct DepthStencilViewDescriptor {
    CmdDepthBuffer depth = CmdDepthBuffer::Null();
    CmdStencilBuffer stencil;
    CmdHierDepthBuffer hierarchicalDepth;
    std::array<u32, 16> surface =
        SurfaceStateDescriptor().dwords;  // of the stencil, in one-dimensional views
    const Resource* resource = nullptr;
    ddi::ClearValue clearValue{};
    u32 sampleCount = 0;
    u64 reserved = 0;
    bool coversResource = false;  // the view has every slice, and the resource has only one mip
};
static_assert(sizeof(DepthStencilViewDescriptor) == 184 &&
              offsetof(DepthStencilViewDescriptor, surface) == 72 &&
              offsetof(DepthStencilViewDescriptor, resource) == 136 &&
              offsetof(DepthStencilViewDescriptor, sampleCount) == 164 &&
              offsetof(DepthStencilViewDescriptor, coversResource) == 176);

// The descriptor that the handle of a view refers to.
template <class Descriptor>
const Descriptor& DescriptorAt(u64 handle) {
    return *Require(reinterpret_cast<const Descriptor*>(handle));
}

}  // namespace BRIVO

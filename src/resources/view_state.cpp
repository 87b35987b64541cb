#include "resources/view_state.h"

#include "gpu/sample_count.h"
#include "resources/layout_queries.h"

namespace BRIVO {

SurfaceStateDescriptor EncodeViewSurfaceStateLayout(const SkmResourceInfo& layout, u64 gpuAddress,
                                                    u32 cacheControl) {
    using S = SurfaceStateDescriptor;
    SurfaceStateDescriptor state = NoFields;
    state.Set(S::TileMode, GetTileModeCode(layout));
    state.Set(S::HorizontalAlignment, GetHAlignCode(layout));
    state.Set(S::VerticalAlignment, GetVAlignCode(layout));
    state.Set(S::CacheControl, cacheControl);
    state.Set(S::ArrayPitch, layout.operations->GetArrayPitch(&layout) / 4);
    state.Set(S::Width, static_cast<u32>(layout.width) - 1);
    state.Set(S::Height, layout.height - 1);
    if (layout.pitch != 0) state.Set(S::Pitch, static_cast<u32>(layout.pitch) - 1);
    if (layout.depth != 0) state.Set(S::Depth, layout.depth - 1);
    if (layout.sampleCount > 1) {
        constexpr u32 StandardPalette = 2;
        state.Set(S::SampleCount, SampleCountCode(layout.sampleCount));
        if (layout.samplePattern == siblings::SkmSamplePattern::Standard)
            state.Set(S::SamplePalette, StandardPalette);
        state.Set(S::MultisampledStorage, (layout.flags0 & siblings::SkmFlags0::DepthOrStencil) != 0);
    }
    state.Set(S::MipTailStart, layout.mipTailStart);
    state.Set(S::TiledResourceMode, GetTileWalkCode(layout));
    state.Set(SurfaceStateDescriptor::Address, gpuAddress);
    return state;
}

u32 DescribeAuxiliaryPitches(const SkmResourceInfo& layout) {
    SurfaceStateDescriptor state = NoFields;
    state.Set(SurfaceStateDescriptor::AuxPitch, GetQPitch(layout) - 1);
    state.Set(SurfaceStateDescriptor::AuxArrayPitch, GetSurfacePitch(layout) / 4);
    return state.dwords[SurfaceStateDescriptor::AuxPitch.dword];
}

}  // namespace BRIVO

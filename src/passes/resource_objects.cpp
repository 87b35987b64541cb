#include "passes/resource_objects.h"

#include "base/table.h"
#include "ddi/format.h"

namespace BRIVO {

namespace {

constexpr ddi::Format PresentedFormats[] = {ddi::Format::R10G10B10A2_UNORM, ddi::Format::B5G6R5_UNORM,
                                            ddi::Format::B5G5R5A1_UNORM, ddi::Format::B8G8R8A8_UNORM,
                                            ddi::Format::B8G8R8X8_UNORM};

bool MayBePresented(const ddi::ResourceDescription& resource) {
    constexpr u32 Uses = ddi::ResourceFlags::RenderTarget | ddi::ResourceFlags::ShaderResource;
    return (resource.flags & Uses) != 0 && resource.dimension == ddi::ResourceDimension::Texture2D &&
           base::Contains(PresentedFormats, resource.format);
}

}  // namespace

PassObjects NeedsAuxPassObjects(const PassSwitches& passes, bool isD3D9On12, const ddi::HeapDescription* heap,
                                const ddi::ResourceDescription& resource) {
    if (heap == nullptr) return {};
    const bool isPresented =
        (heap->flags & ddi::HeapDescription::Primary) != 0 || (isD3D9On12 && MayBePresented(resource));
    if (!isPresented) return {};
    const bool isSingleSampled = resource.sampleCount <= 1;
    return {.antiAliasing = passes.antiAliases && (passes.replacesMultisampling || isSingleSampled),
            .sharpening = passes.sharpens && isSingleSampled};
}

}  // namespace BRIVO

#include "passes/resource_objects.h"

#include <algorithm>

#include "ddi/format.h"
#include "entry/adapter.h"
#include "entry/device.h"

namespace BRIVO {

namespace {

constexpr u64 AntiAliasingObjectSize = 376;
constexpr u64 SharpeningObjectSize = 232;

constexpr u32 kPresentedFormats[] = {ddi::Format::R10G10B10A2_UNORM, ddi::Format::B5G6R5_UNORM,
                                     ddi::Format::B5G5R5A1_UNORM, ddi::Format::B8G8R8A8_UNORM,
                                     ddi::Format::B8G8R8X8_UNORM};

bool MayBePresented(const ddi::ResourceDescription& resource) {
    constexpr u32 Uses = ddi::ResourceFlags::RenderTarget | ddi::ResourceFlags::Displayable;
    return (resource.flags & Uses) != 0 && resource.dimension == ddi::ResourceDimension::Texture2D &&
           std::find(std::begin(kPresentedFormats), std::end(kPresentedFormats), resource.format) !=
               std::end(kPresentedFormats);
}

}  // namespace

u64 PassObjects::Size() const {
    return (antiAliasing ? base::AlignUp(AntiAliasingObjectSize, 16) : 0) +
           (sharpening ? base::AlignUp(SharpeningObjectSize, 16) : 0);
}

PassObjects PassObjectsOf(const Device& device, const ddi::HeapDescription* heap,
                          const ddi::ResourceDescription& resource) {
    if (heap == nullptr) return {};
    const bool isPresented = (heap->flags & ddi::HeapDescription::Presentable) != 0 ||
                             (device.adapter.profile.D3D9On12Loaded && MayBePresented(resource));
    if (!isPresented) return {};
    const bool isSingleSampled = resource.sampleCount <= 1;
    const PassSwitches& passes = device.passes;
    return {.antiAliasing = passes.antiAliases && (passes.replacesMultisampling || isSingleSampled),
            .sharpening = passes.sharpens && isSingleSampled};
}

}  // namespace BRIVO

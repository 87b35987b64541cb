#include "resources/allocation_info.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "resources/extension_request.h"
#include "resources/resource_layouts.h"

namespace BRIVO {

u32 ForcedSampleCount(const Device& device, u32 sampleCount) {
    const u32 forced = device.adapter.controlPanel.forcedSampleCount;
    if (forced == 1) return 1;
    const bool isCount = forced == 2 || forced == 4 || forced == 8 || forced == 16;
    return isCount && sampleCount > 1 ? forced : 0;
}

void OverrideMipCount(ddi::ResourceDescription& description) {
    constexpr u64 IsGiven = 40, MipCount = 64;
    const auto& request = WaitingExtensionRequest();
    if (!request || request->Function() != ExtensionFunction::MipCount) return;
    if (request->Read<u32>(IsGiven) != 0) description.mipCount = request->Read<u16>(MipCount);
}

ddi::ResourceAllocationInfo ReportAllocation(const Device& device, ddi::ResourceDescription description,
                                             bool isForDisplay, u64 alignmentRestriction) {
    description.sampleCount =
        std::max(description.sampleCount, ForcedSampleCount(device, description.sampleCount));
    const auto layOut = [&](const LayoutOptions& options) {
        return LayOut(device.memory.Layouts(), RequestLayout(device, description, options)).info;
    };
    ddi::ResourceAllocationInfo info = layOut({.isPresentable = isForDisplay});
    // The creation leaves the tiling of images for the screen to the module.
    if (isForDisplay) info.size = std::max(info.size, layOut({.isKept = true, .isPresentable = true}).size);
    if (alignmentRestriction != 0) {
        for (u32* alignment : {&info.alignment, &info.auxiliaryAlignment})
            *alignment = static_cast<u32>(std::min<u64>(*alignment, alignmentRestriction));
    }
    return info;
}

}  // namespace BRIVO

#include "resources/allocation_info.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "resources/extension_request.h"
#include "resources/resource_layouts.h"

namespace BRIVO {

namespace {

ddi::ResourceAllocationInfo Measure(const Device& device, const ddi::ResourceDescription& description,
                                    const LayoutOptions& options) {
    return LayOut(device.memory.Layouts(), RequestLayout(device, description, options)).info;
}

void MakeRoomFor(ddi::ResourceAllocationInfo& info, const ddi::ResourceAllocationInfo& other) {
    const u64 has = info.size + info.auxiliarySize, needs = other.size + other.auxiliarySize;
    if (needs > has) info.size += needs - has;
}

// Reports enough memory whether the resource will be placed in a buffer or not. A placed resource may get a
// clear color in place of its lossless compression.
ddi::ResourceAllocationInfo MeasureAnywhere(const Device& device, const ddi::ResourceDescription& description,
                                            bool isForDisplay) {
    ddi::ResourceAllocationInfo info = Measure(device, description, {.isPresentable = isForDisplay});
    if (isForDisplay) {
        // When an image for the screen is created, the memory-layout module chooses its tiling, which may
        // need more memory.
        MakeRoomFor(info, Measure(device, description, {.isKept = true, .isPresentable = true}));
    } else if (device.switches.noFastClearWithLossless && device.adapter.profile.ResourceLayoutSwitch) {
        MakeRoomFor(info, Measure(device, description, {.isPlaced = true}));
    }
    return info;
}

}  // namespace

u32 ForcedSampleCount(const Device& device, u32 sampleCount) {
    const u32 forced = device.adapter.controlPanel.forcedSampleCount;
    if (forced == 1) return 1;
    const bool isCount = forced == 2 || forced == 4 || forced == 8 || forced == 16;
    return isCount && sampleCount > 1 ? forced : 0;
}

void OverrideMipCount(ddi::ResourceDescription& description) {
    constexpr u64 IsGiven = 40, MipCount = 64;
    const auto& request = PendingExtensionRequest();
    if (!request || request->Function() != ExtensionFunction::MipCount) return;
    if (request->Read<u32>(IsGiven) != 0) description.mipCount = request->Read<u16>(MipCount);
}

AllocationQuestion::AllocationQuestion(const Device& device, const ddi::ResourceDescription& asked,
                                       u64 restriction)
    : description(asked), alignmentRestriction(restriction) {
    const u32 forced = ForcedSampleCount(device, description.sampleCount);
    description.sampleCount = std::max(description.sampleCount, forced);
    mayLoseSamples = description.sampleCount > 1 &&
                     (forced == 1 || (device.passes.antiAliases && device.passes.replacesMultisampling));
}

ddi::ResourceAllocationInfo ReportAllocation(const Device& device, const AllocationQuestion& question,
                                             bool isForDisplay) {
    ddi::ResourceAllocationInfo info = MeasureAnywhere(device, question.description, isForDisplay);
    if (question.mayLoseSamples) {
        // A tiny render target may grow when it becomes single-sampled: it then gets compression and a clear
        // color.
        ddi::ResourceDescription singleSampled = question.description;
        singleSampled.sampleCount = 1;
        MakeRoomFor(info, MeasureAnywhere(device, singleSampled, isForDisplay));
    }
    if (question.alignmentRestriction != 0) {
        for (u32* alignment : {&info.alignment, &info.auxiliaryAlignment})
            *alignment = static_cast<u32>(std::min<u64>(*alignment, question.alignmentRestriction));
    }
    return info;
}

}  // namespace BRIVO

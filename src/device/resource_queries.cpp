#include "device/resource_queries.h"

#include <algorithm>

#include "entry/adapter.h"
#include "resources/resource_layouts.h"

namespace BRIVO {

namespace {

// The control panel may raise the sample count of a resource when it is created; room is kept for that.
u32 LargestSampleCount(const Device& device, u32 sampleCount) {
    const u32 forced = device.adapter.controlPanel.forcedSampleCount;
    const bool applies = sampleCount > 1 && (forced == 2 || forced == 4 || forced == 8 || forced == 16);
    return applies ? std::max(sampleCount, forced) : sampleCount;
}

ddi::ResourceAllocationInfoV1 ToV1(const ddi::ResourceAllocationInfo& info) {
    ddi::ResourceAllocationInfoV1 older{.size = info.size,
                                        .headerSize = info.headerSize,
                                        .auxiliarySize = info.auxiliarySize,
                                        .alignment = info.alignment,
                                        .headerAlignment = info.headerAlignment,
                                        .auxiliaryAlignment = info.auxiliaryAlignment,
                                        .layout = info.layout,
                                        .swizzleTransition0 = info.swizzleTransitions[0]};
    std::copy_n(info.swizzleTransitions + 1, 4, older.swizzleTransitions1To4);
    return older;
}

}  // namespace

void CheckResourceAllocationInfo(Device& device, const ddi::ResourceDescription* description,
                                 u32 optimisation, u32 alignmentRestriction, u32,
                                 ddi::ResourceAllocationInfo* info) {
    constexpr u32 OptimisedForDisplay = 4;
    *Require(info) = {};
    ddi::ResourceDescription largest = *Require(description);
    largest.sampleCount = LargestSampleCount(device, largest.sampleCount);
    const LayoutOptions options{.isPresentable = (optimisation & OptimisedForDisplay) != 0};
    *info = LayOut(device.memory.Layouts(), RequestLayout(device, largest, options)).info;
    if (alignmentRestriction != 0) {
        info->alignment = std::min(info->alignment, alignmentRestriction);
        info->auxiliaryAlignment = std::min(info->auxiliaryAlignment, alignmentRestriction);
    }
}

void CheckResourceAllocationInfoV1(Device& device, const ddi::ResourceDescription* description,
                                   u32 optimisation, u32 alignmentRestriction, u32 visibleNodes,
                                   ddi::ResourceAllocationInfoV1* info) {
    *Require(info) = {};
    ddi::ResourceAllocationInfo newer;
    CheckResourceAllocationInfo(device, description, optimisation, alignmentRestriction, visibleNodes,
                                &newer);
    *info = ToV1(newer);
}

}  // namespace BRIVO

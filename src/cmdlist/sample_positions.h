#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32 pixelCount,
                        const ddi::SamplePosition* positions);
inline u64 SamplePositionCount(u32 samplesPerPixel, u32 pixelCount, const ddi::SamplePosition*) {
    return u64{samplesPerPixel} * pixelCount;
}

// Lists end with the standard pattern.
void RestoreSamplePositions(CommandList& list);

}  // namespace BRIVO

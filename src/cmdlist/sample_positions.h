#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32 pixelCount,
                        const ddi::SamplePosition* positions);
inline u64 SamplePositionCount(u32 samplesPerPixel, u32 pixelCount, const ddi::SamplePosition*) {
    return u64{samplesPerPixel} * pixelCount;
}

// In front of a draw: the application's positions, or else those of the pipeline state.
void EmitSamplePattern(CommandList& list, const GraphicsPipelineState& pipeline);

// Lists end with the standard pattern.
void RestoreSamplePositions(CommandList& list);

}  // namespace BRIVO

#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32 pixelCount,
                        const ddi::SamplePosition* positions);
inline u64 SamplePositionCount(u32 samplesPerPixel, u32 pixelCount, const ddi::SamplePosition*) {
    return u64{samplesPerPixel} * pixelCount;
}

// Called before a draw. Writes the application's positions, or else those of the pipeline state.
void EmitSamplePattern(CommandList& list, const GraphicsPipelineState& pipeline);

// Called at the end of a list, as the next one expects the standard pattern.
void RestoreSamplePositions(CommandList& list);

}  // namespace BRIVO

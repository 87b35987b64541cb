#pragma once

#include <array>
#include <span>

#include "ddi/fixed_states.h"

// What a blend state means for the pixel shader in front of it.

namespace BRIVO {

// The formats of all eight render targets, and how many of them there are.
struct RenderTargets {
    const std::array<ddi::Format, ddi::MostRenderTargets>& formats;
    u32 count;
};

// The `ddi::ColorChannel`s that a render target of this format has.
u8 FormatChannelMask(ddi::Format format);

// Whether blending gives these channels what they would get without it.
bool BlendsToSource(const ddi::TargetBlendDescription& target, u8 channels);
// Whether a factor reads the pixel shader's second color.
bool UsesSecondSource(const ddi::TargetBlendDescription& target);

// Turns blending off for the targets where it changes nothing. False when there is none.
bool RemoveNoOpBlending(ddi::BlendDescription& blend, RenderTargets targets);

// For each output of the pixel shader, the channels that anything reads.
std::array<u8, ddi::MostRenderTargets> ComputeOutputChannelMasks(const ddi::BlendDescription& blend,
                                                                 RenderTargets targets);

// For each of the eight targets, the compiler module's number for the outputs with which blending keeps the
// target as it is or is not needed; 0 when there are none.
std::array<u32, ddi::MostRenderTargets> ComputeBlendClasses(const ddi::BlendDescription& blend,
                                                            RenderTargets targets);

}  // namespace BRIVO

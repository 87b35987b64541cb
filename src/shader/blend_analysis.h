#pragma once

#include <array>
#include <span>

#include "ddi/fixed_states.h"

// What a blend state means for the pixel shader that feeds it.

namespace BRIVO {

// The formats of the eight possible render targets, of which the first `count` are in use.
struct RenderTargets {
    const std::array<ddi::Format, ddi::MaxRenderTargets>& formats;
    u32 count;
};

// The `ddi::ColorChannel`s that a render target of this format has.
u8 FormatChannelMask(ddi::Format format);

// Whether blending writes the shader's output to these channels unchanged.
bool BlendsToSource(const ddi::TargetBlendDescription& target, u8 channels);
// Whether a factor reads the pixel shader's second color.
bool UsesSecondSource(const ddi::TargetBlendDescription& target);

// Turns blending off for the targets where it changes nothing. Returns whether `blend` has changed.
bool RemoveNoOpBlending(ddi::BlendDescription& blend, RenderTargets targets);

// For each output of the pixel shader, the channels that are written to a target or that blending or
// alpha-to-coverage reads.
std::array<u8, ddi::MaxRenderTargets> ComputeOutputChannelMasks(const ddi::BlendDescription& blend,
                                                                RenderTargets targets);

// For each of the eight targets, the compiler module's number for its kind of blending. It says which outputs
// of the shader keep the target as it is, and which replace it as if blending were off. 0 if blending is off
// or of no known kind.
std::array<u32, ddi::MaxRenderTargets> ComputeBlendClasses(const ddi::BlendDescription& blend,
                                                           RenderTargets targets);

}  // namespace BRIVO

#pragma once

#include <array>

#include "ddi/descriptors.h"

namespace BRIVO {

struct Device;

// The GPU's description of a sampler.
struct SamplerState {
    std::array<u32, 4> dwords;
};
static_assert(sizeof(SamplerState) == 16);

// Border colors come from the device's pool. Memory that the GPU reads is only written to, never read.
void WriteSampler(Device& device, const ddi::SamplerDescription& description, SamplerState* sampler);

}  // namespace BRIVO

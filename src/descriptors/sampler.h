#pragma once

#include <array>

#include "ddi/descriptors.h"

namespace BRIVO {

struct Device;

// The GPU's description of a sampler.
struct SamplerDescriptor {
    std::array<u32, 4> dwords;
};
static_assert(sizeof(SamplerDescriptor) == 16);

// Border colors come from the device's pool. Memory that the GPU reads is only written to, never read.
void EncodeSamplerState(Device& device, const ddi::SamplerDescription& description,
                        SamplerDescriptor* sampler);

}  // namespace BRIVO

#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"

// The device-core entries for the views that shaders read and write through. Each writes a view into a slot
// of a descriptor heap.

namespace BRIVO {

void CreateShaderResourceView(Device& device, const ddi::ShaderResourceViewDescription* description,
                              u64 slot);
void CreateConstantBufferView(Device& device, const ddi::ConstantBufferViewDescription* description,
                              u64 slot);
void CreateUnorderedAccessView(Device& device, const ddi::UnorderedAccessViewDescription* description,
                               u64 slot);
// A view of the feedback map, in which the GPU notes what has been sampled of a texture.
void CreateSamplerFeedbackUnorderedAccessView(Device& device, const HandleRecord* sampled,
                                              const HandleRecord* feedback, u64 slot);

}  // namespace BRIVO

#pragma once

#include "core/device.h"
#include "gpu/command_buffer.h"

namespace BRIVO {

// The state in which every list finds the GPU. `contextSaveAddress` is 0 where no memory is needed for that.
void EmitInitialState(CommandBuffer& buffer, const Device& device, u64 contextSaveAddress);

}  // namespace BRIVO

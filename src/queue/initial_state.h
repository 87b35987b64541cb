#pragma once

#include "core/device.h"
#include "gpu/command_buffer.h"

namespace BRIVO {

// Writes the GPU state that every list expects. `contextSaveAddress` is 0 if the GPU needs no memory to save
// interrupted work.
void EmitInitialState(CommandBuffer& buffer, const Device& device, u64 contextSaveAddress);

}  // namespace BRIVO

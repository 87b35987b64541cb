#pragma once

#include "shader/compute_source.h"

namespace BRIVO {

struct Device;
class RootSignature;

// What the application has asked this thread's next compute pipeline state to run in place of its shader.
// The request is gone afterwards, whatever comes of it. `signature` may be null.
std::optional<ComputeProgramState> CompileInjectedKernel(Device& device, const RootSignature* signature);

}  // namespace BRIVO

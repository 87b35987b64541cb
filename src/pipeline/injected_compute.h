#pragma once

#include <optional>

#include "shader/compute_source.h"

namespace BRIVO {

struct Device;
class RootSignature;

// Compiles the kernel that the application has requested for this thread's next compute pipeline state, in
// place of its shader. Returns nothing without a request. The request is dropped even if this fails.
// `signature` may be null.
std::optional<ComputeProgramState> CompileInjectedKernel(Device& device, const RootSignature* signature);

}  // namespace BRIVO

#pragma once

#include "siblings/compiler_adapter.h"

namespace BRIVO {

// The SPIR-V interface only describes its kernels: this makes their commands. The program points into the
// description's memory, and has no room for arguments yet.
siblings::CompiledCsProgram MakeKzProgram(const siblings::KzKernelDescription& kernel, u32 threadLimit);

}  // namespace BRIVO

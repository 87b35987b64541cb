#pragma once

#include "siblings/compiler_adapter.h"

namespace BRIVO {

// Makes a program with its GPU commands from a kernel that the SPIR-V interface only describes. The program
// points into the description's memory, and has no room for arguments yet.
siblings::CompiledCsProgram MakeKzProgram(const siblings::KzKernelDescription& kernel, u32 threadLimit);

}  // namespace BRIVO

#pragma once

#include <algorithm>

#include "shader/program_storage.h"

namespace BRIVO {

template <class Record>
bool HasKernel(const Record& program) {
    return std::ranges::any_of(program.kernels,
                               [](const siblings::Kernel& kernel) { return kernel.count != 0; });
}

// Whether `header` is that of the command. `varying` are the bits that a program may set as it likes.
template <class Command>
bool IsHeaderOf(u32 header, u32 varying = 0) {
    const Command command{};
    return (header & ~varying) == base::Load<u32>(&command);
}

// Whether a stored program can be one that the compiler module made: it has a kernel, its GPU commands have
// the right headers, and the constants that the driver writes for it lie inside its memory.
bool IsUsable(const siblings::CompiledVsProgram& program);
bool IsUsable(const siblings::CompiledHsProgram& program);
bool IsUsable(const siblings::CompiledDsProgram& program);
bool IsUsable(const siblings::CompiledGsProgram& program);
bool IsUsable(const siblings::CompiledPsProgram& program);
bool IsUsable(const siblings::CompiledCsProgram& program);
bool IsUsable(const siblings::CompiledAsProgram& program);
bool IsUsable(const siblings::CompiledMsProgram& program);
bool IsUsable(const siblings::PipelineStageDescs& stages);
// Checks only that there is a kernel; `CanBeDispatched` checks the rest.
inline bool IsUsable(const KernelProgram& program) {
    return HasKernel(program.kernel.program);
}
// Always usable: it contains no pointers and no GPU commands.
inline bool IsUsable(const siblings::CompiledPreGsLinkProgram&) {
    return true;
}

}  // namespace BRIVO

#pragma once

#include <atomic>
#include <string_view>

#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

struct CompileError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Compiles the one kernel of a text for the host with clang, unless the build folder already has the result;
// `clangRuns` counts the runs of clang. The caller sets what the text does not say; see KernelSignature. Any
// number of threads and processes may call this at once. Throws CompileError.
KernelBinary CompileForHost(std::string_view text, std::string_view options,
                            std::atomic<unsigned>& clangRuns);

// The number that the options define as the value of a macro; `absent` if they do not define it.
u32 DefinedValue(std::string_view options, std::string_view macro, u32 absent);

}  // namespace sim::opencl

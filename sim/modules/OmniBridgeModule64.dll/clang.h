#pragma once

#include <atomic>
#include <string_view>

#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

struct CompileError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Has clang compile the one kernel of a text for the host, unless the build folder has the result already;
// `clangRuns` counts the times that it has not. The binary lacks the places and the form of its arguments.
// Any number of threads and processes may do this at once. Throws CompileError.
KernelBinary CompileForHost(std::string_view text, std::string_view options,
                            std::atomic<unsigned>& clangRuns);

// The number that the options give a macro; `absent` when they do not.
u32 DefinedValue(std::string_view options, std::string_view macro, u32 absent);

}  // namespace sim::opencl

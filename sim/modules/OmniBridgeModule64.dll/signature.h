#pragma once

#include <string_view>

#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

struct KernelSignature {
    std::string name;
    // Kinds and sizes of the arguments, whether it has barriers, and the size of a group if the text requires
    // one.
    KernelBinary binary{};
};

// Finds it in the intermediate form of a text, as clang prints it. Throws CompileError.
KernelSignature ReadSignature(std::string_view module);

}  // namespace sim::opencl

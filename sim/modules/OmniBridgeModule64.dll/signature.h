#pragma once

#include <string_view>

#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

struct KernelSignature {
    std::string name;
    // Has only the kinds and sizes of the arguments, whether the kernel uses barriers, and the size of a
    // group if the text requires one.
    KernelBinary binary{};
};

// Reads the signature from the intermediate code that clang prints for a text. Throws CompileError.
KernelSignature ReadSignature(std::string_view module);

}  // namespace sim::opencl

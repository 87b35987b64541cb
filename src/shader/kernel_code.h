#pragma once

#include <span>

#include "base/hash.h"

namespace BRIVO {

enum class MlKernelCodeKind : u32 {
    OpenClSource = 0,
    KzSource = 2,
    Binary = 5,  // its options have "-DCL_BIN=1"
};

// Hashes a kernel's code up to its last whole 32-bit word.
u64 HashWords64(std::span<const u8> code);

// The text or the binary of one kernel. `bytes` must stay valid until the kernel is built.
struct KernelCode {
    KernelCode(std::span<const u8> code, MlKernelCodeKind ofKind)
        : bytes(code), hash(HashWords64(code)), kind(ofKind) {}

    std::span<const u8> bytes;  // a text with its terminating zero
    u64 hash;
    MlKernelCodeKind kind;
};

}  // namespace BRIVO

#pragma once

#include "base/types.h"

namespace BRIVO {

// The code of a built-in kernel begins with its number, which identifies it when it is run or listed.
struct KernelCode {
    static constexpr u32 Magic = 0x4C4E524B;  // "KRNL"
    u32 magic = Magic;
    u32 index;
    u32 reserved[14]{};
};
static_assert(sizeof(KernelCode) == 64);

}  // namespace BRIVO

#pragma once

#include "base/types.h"

namespace BRIVO {

// Takes the place of a built-in kernel's machine code, and tells the simulated GPU the kernel's number.
struct KernelPlaceholder {
    static constexpr u32 Magic = 0x4C4E524B;  // "KRNL"
    u32 magic = Magic;
    u32 index;
    u32 reserved[14]{};
};
static_assert(sizeof(KernelPlaceholder) == 64);

}  // namespace BRIVO

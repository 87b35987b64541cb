#pragma once

#include <cstddef>

#include "base/types.h"

namespace BRIVO {

// What the kernel-mode driver gets with every batch.
struct SubmitPrivateData {
    static constexpr u32 Ordinary = 0x70849;
    static constexpr u32 WithMetaCommands = 0x60849;
    static constexpr u32 Interruptible = 1u << 2;
    static constexpr u32 OfMarkedQueue = 1u << 11;

    u32 kind = Ordinary;
    u32 reserved4 = 0;
    u32 flags = Interruptible;
    u32 reserved12[4]{};
    u32 always8192 = 8192;
    u32 reserved32[38]{};
};
static_assert(sizeof(SubmitPrivateData) == 184 && offsetof(SubmitPrivateData, always8192) == 28);

}  // namespace BRIVO

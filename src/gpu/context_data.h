#pragma once

#include "base/types.h"

namespace BRIVO {

// The data that the kernel-mode driver gets when a context is created.
struct [[gnu::packed]] ContextPrivateData {
    u64 engineArea = 0;
    u32 instances = 0;
    u32 processId;
    u8 reserved16 = 0;
    u8 isCompositor;
    u8 reserved18[18]{};
    u8 always1 = 1;
    u8 reserved37[3]{};
    u32 instancesAgain = 0;
    u8 queueFlag = 0;
    u8 reserved45[24]{};
    u8 notifiesKernelDriver = 0;  // 1 if the profile asks for it
    u8 reserved70[14]{};
    u32 always7 = 7;
    u8 reserved88[8]{};
};
static_assert(sizeof(ContextPrivateData) == 96);

// Returns what depends on the running process. The caller adds the rest.
ContextPrivateData DescribeContext();

}  // namespace BRIVO

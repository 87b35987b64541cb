#pragma once

#include <vector>

#include "core/device.h"

namespace BRIVO {

struct FenceEntry {
    u64 words[2];
    u8 flags;
    u8 reserved[7];
};
static_assert(sizeof(FenceEntry) == 24);

struct FenceArguments {
    u32 count;
    const FenceEntry* entries;
};

// The runtime's description of a fence. The GPU's own fences belong to the kernel-mode driver.
struct Fence {
    explicit Fence(const FenceArguments& arguments);

    std::vector<FenceEntry> entries;
    bool isAnyFlagged;
};

void CreateFence(Device& device, HandleRecord* handle, const FenceArguments* arguments);

}  // namespace BRIVO

#include "entry/device/fence.h"

#include <algorithm>

namespace BRIVO {

Fence::Fence(const FenceArguments& arguments)
    : entries(arguments.entries, arguments.entries + arguments.count),
      isAnyFlagged(std::any_of(entries.begin(), entries.end(),
                               [](const FenceEntry& entry) { return base::Bit(entry.flags, 0); })) {}

void CreateFence(Device&, HandleRecord* handle, const FenceArguments* arguments) {
    if (Require(arguments)->count != 0) Require(arguments->entries);
    CreateThroughRecord<Fence>(handle, *arguments);
}

}  // namespace BRIVO

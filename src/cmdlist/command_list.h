#pragma once

#include "base/handle.h"
#include "entry/device.h"

namespace BRIVO {

// What the application records commands into.
class CommandList {
  public:
    CommandList(HandleRecord* record, Device& owner, u64 runtimeList)
        : handle(record), device(owner), runtimeHandle(runtimeList) {}

    HandleRecord* const handle;
    Device& device;
    const u64 runtimeHandle;
};

}  // namespace BRIVO

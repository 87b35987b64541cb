#pragma once

#include "core/device.h"
#include "ddi/command_queue.h"

// The device-core entries for command queues.

namespace BRIVO {

void CreateCommandQueue(Device& device, const ddi::CreateCommandQueueArguments* arguments,
                        HandleRecord* handle, u64 runtimeHandle);
void CreateCommandQueue_v2(Device& device, const ddi::OlderCreateCommandQueueArguments* arguments);

}  // namespace BRIVO

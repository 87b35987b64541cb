#include "device/command_queues.h"

#include "queue/command_queue.h"

namespace BRIVO {

void CreateCommandQueue(Device& device, const ddi::CreateCommandQueueArguments* arguments,
                        HandleRecord* handle, u64 runtimeHandle) {
    const u32 flags = Require(arguments)->creationFlags;
    CreateThroughRecord<CommandQueue>(handle, device, runtimeHandle, flags);
    device.performance.Notify(PerformanceInterface::QueueCreated, handle);
}

void CreateOlderCommandQueue(Device& device, const ddi::OlderCreateCommandQueueArguments* arguments) {
    CreateThroughRecord<CommandQueue>(Require(arguments)->queue, device, arguments->runtimeQueue, 0u);
    device.performance.Notify(PerformanceInterface::QueueCreated, arguments->queue);
}

void DestroyCommandQueue(Device&, HandleRecord* handle) {
    DestroyThroughRecord<CommandQueue>(handle);
}

}  // namespace BRIVO

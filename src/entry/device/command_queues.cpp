#include "entry/device/command_queues.h"

#include "queue/command_queue.h"
#include "resources/extension_request.h"

namespace BRIVO {

namespace {

// Takes the pending extension request if it is for queues. Returns whether it asks the driver to mark the new
// queue for the kernel-mode driver.
bool TakeQueueCreationOverride() {
    constexpr u64 Value = 40;
    constexpr u32 Marked = 255;
    const auto& request = PendingExtensionRequest();
    if (!request || (request->Function() != ExtensionFunction::Queue &&
                     request->Function() != ExtensionFunction::Queue2)) {
        return false;
    }
    const bool isMarked = request->Read<u32>(Value) == Marked;
    DropExtensionRequest();
    return isMarked;
}

void CreateQueue(Device& device, HandleRecord* handle, u64 runtimeHandle, u32 creationFlags) {
    auto& queue = CreateThroughRecord<CommandQueue>(handle, device, runtimeHandle, creationFlags);
    queue.isMarked = TakeQueueCreationOverride();
    device.performance.Notify(PerformanceInterface::QueueCreated, handle);
}

}  // namespace

void CreateCommandQueue(Device& device, const ddi::CreateCommandQueueArguments* arguments,
                        HandleRecord* handle, u64 runtimeHandle) {
    CreateQueue(device, handle, runtimeHandle, Require(arguments)->creationFlags);
}

void CreateCommandQueue_v2(Device& device, const ddi::OlderCreateCommandQueueArguments* arguments) {
    Require(arguments);
    CreateQueue(device, arguments->queue, arguments->runtimeQueue, 0);
}

}  // namespace BRIVO

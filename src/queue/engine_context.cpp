#include "queue/engine_context.h"

#include "core/adapter.h"
#include "gpu/context_data.h"
#include "gpu/fence.h"

namespace BRIVO {

namespace {

// The callback tables of older runtimes have no function that creates hardware queues.
bool UsesHardwareQueues(const Device& device) {
    return device.switches.hardwareQueues && device.version.HasHardwareQueues();
}

}  // namespace

EngineContext::EngineContext(const Device& device, u64 runtimeQueue, u8 queueFlag)
    : device_(device), handle_{device, runtimeQueue} {
    CreateContext(queueFlag);
    if (UsesHardwareQueues(device)) CreateHardwareQueue();
}

EngineContext::Handle::~Handle() {
    if (context == 0) return;
    const ddi::DestroyContextArguments request{context};
    if (runtimeQueue != 0) {
        device.coreLayer->DestroyContext(runtimeQueue, &request);
    } else {
        device.kernel->DestroyContext(device.runtimeHandle, &request);
    }
}

void EngineContext::CreateContext(u8 queueFlag) {
    constexpr u32 ForHardwareQueues = 16;
    const HardwareSwitches& switches = device_.switches;
    ContextPrivateData privateData = DescribeContext();
    if (!switches.contextAreaOff) privateData.engineArea = reinterpret_cast<u64>(engineArea_);
    privateData.instances = privateData.instancesAgain = 1;
    privateData.queueFlag = queueFlag;
    privateData.notifiesKernelDriver = device_.adapter.profile.ContextCreationSwitch;

    ddi::CreateContextArguments request{.engineAffinity = 1,
                                        .flags = UsesHardwareQueues(device_) ? ForHardwareQueues : 0,
                                        .privateData = &privateData,
                                        .privateDataSize = sizeof privateData};
    ThrowIfFailed(handle_.runtimeQueue != 0 ? device_.coreLayer->CreateContext(handle_.runtimeQueue, &request)
                                            : device_.kernel->CreateContext(device_.runtimeHandle, &request));
    handle_.context = request.context;
}

void EngineContext::CreateHardwareQueue() {
    ddi::CreateHardwareQueueArguments request{.context = handle_.context};
    ThrowIfFailed(handle_.runtimeQueue != 0
                      ? device_.coreLayer->CreateHardwareQueue(handle_.runtimeQueue, &request)
                      : device_.kernel->CreateHardwareQueue(device_.runtimeHandle, &request));
    hardwareQueue_ = request.queue;
}

void EngineContext::SubmitBatch(u64 address, u32 length, const SubmitPrivateData& privateData,
                                const MarkerReport& markers) {
    if (hardwareQueue_ != 0) {
        markers.AttachMarkersToHardwareSubmission(device_, hardwareQueue_, nextProgressValue_);
        const ddi::HardwareSubmitArguments request{.queue = hardwareQueue_,
                                                   .progressValue = nextProgressValue_++,
                                                   .address = address,
                                                   .length = length,
                                                   .privateDataSize = sizeof privateData,
                                                   .privateData = &privateData};
        ThrowIfFailed(device_.kernel->HardwareSubmit(device_.runtimeHandle, &request));
    } else {
        ddi::SubmitArguments request{.address = address,
                                     .length = length,
                                     .contextCount = 1,
                                     .contexts = {handle_.context},
                                     .privateData = &privateData,
                                     .privateDataSize = sizeof privateData};
        markers.AttachMarkersToLegacySubmission(request);
        ThrowIfFailed(device_.kernel->Submit(device_.runtimeHandle, &request));
    }
}

void EngineContext::WaitQueueFenceOnGpu(u32 fence, u64 value) const {
    if (hardwareQueue_ != 0) {
        const ddi::HardwareWaitArguments request{hardwareQueue_, 1, &fence, &value};
        ThrowIfFailed(device_.kernel->HardwareWait(device_.runtimeHandle, &request));
    } else {
        WaitForFenceFromGpu(*device_.kernel, device_.runtimeHandle, handle_.context, fence, value);
    }
}

void EngineContext::SignalQueueFenceOnGpu(u32 fence, u64 value) const {
    if (hardwareQueue_ != 0) {
        const ddi::HardwareSignalArguments request{0, 1, &hardwareQueue_, 1, &fence, &value};
        ThrowIfFailed(device_.kernel->HardwareSignal(device_.runtimeHandle, &request));
    } else {
        const ddi::SignalFromGpuArguments request{
            .count = 1, .fences = &fence, .contextCount = 1, .contexts = &handle_.context, .values = &value};
        ThrowIfFailed(device_.kernel->SignalFromGpu(device_.runtimeHandle, &request));
    }
}

}  // namespace BRIVO

#include "core/monitored_fence.h"

namespace BRIVO {

MonitoredFence::MonitoredFence(const Device& device)
    : device_(device), fence_{.type = ddi::CreateFenceArguments::MonitoredFence, .flags = 0x80} {
    ThrowIfFailed(device.kernel->CreateFence(device.runtimeHandle, &fence_));
}

MonitoredFence::~MonitoredFence() {
    const ddi::DestroyFenceArguments request{fence_.fence};
    device_.kernel->DestroyFence(device_.runtimeHandle, &request);
}

void MonitoredFence::WaitFor(u64 value) const {
    const ddi::WaitFromCpuArguments request{.count = 1, .fences = &fence_.fence, .values = &value};
    ThrowIfFailed(device_.kernel->WaitFromCpu(device_.runtimeHandle, &request));
}

}  // namespace BRIVO

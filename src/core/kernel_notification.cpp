#include "core/kernel_notification.h"

#include "gpu/context_data.h"

namespace BRIVO {

namespace {

// Throws only for the result 1, a refusal: other failures are ignored. The 1 becomes E_FAIL, because the
// runtime would take it for a success.
void RequireNotRefused(HRESULT result, SourcePlace place = SourcePlace::Here()) {
    if (result == 1) throw Exception(E_FAIL, place);
}

}  // namespace

void NotifyKernelDriver(const Device& device) {
    constexpr u32 NullRendering = 0x1;
    constexpr u32 HardwareQueues = 0x10;
    ContextPrivateData data = DescribeContext();
    data.notifiesKernelDriver = 1;
    ddi::CreateContextArguments creation{
        .engineAffinity = 1,
        .flags = NullRendering | (device.switches.hardwareQueues ? HardwareQueues : 0),
        .privateData = &data,
        .privateDataSize = sizeof data,
    };
    const HRESULT result = device.kernel->CreateContext(device.runtimeHandle, &creation);
    RequireNotRefused(result);
    if (result != S_OK) return;
    const ddi::DestroyContextArguments destruction{creation.context};
    RequireNotRefused(device.kernel->DestroyContext(device.runtimeHandle, &destruction));
}

}  // namespace BRIVO

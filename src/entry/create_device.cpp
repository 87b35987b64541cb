#include "entry/create_device.h"

#include "core/adapter.h"
#include "core/device.h"
#include "entry/performance_calls.h"

namespace BRIVO {

namespace {

// The sizes that the runtime is told; the objects lie in its private memory, behind the handle record.
constexpr std::size_t AntiAliasingObjectSize = 1904;
constexpr std::size_t SharpeningObjectSize = 1640;
constexpr std::size_t VideoDeviceSize = 5544;

void BindEscape(const Adapter& adapter, const ddi::CreateDeviceArguments& arguments) {
    if (!adapter.switches.needsEscape) return;
    auto* escape = Require(arguments.kernelCallbacks)->Escape;
    if (escape == nullptr) throw Exception(E_FAIL);
    if (!adapter.switches.layoutModuleEscapes) return;

    siblings::SkmClient* client = adapter.layoutModule.Client();
    const bool isBound = CallOutside([&] {
        return client->operations->BindEscape(client, adapter.block.runtimeAdapter, arguments.runtimeDevice,
                                              escape, 0, false, true, false, 0, 0);
    });
    if (!isBound) throw Exception(E_OUTOFMEMORY);
}

}  // namespace

std::size_t CalcPrivateDeviceSize(HandleRecord* handle, const void*) {
    if (handle == nullptr || handle->object == nullptr) return 0;
    const Adapter& adapter = *static_cast<Adapter*>(handle->object);
    std::size_t size = sizeof(HandleRecord);
    if (adapter.controlPanel.antiAliasingLevel != 0) size += base::AlignUp(AntiAliasingObjectSize, 16);
    if (adapter.controlPanel.sharpeningLevel != 0) size += base::AlignUp(SharpeningObjectSize, 16);
    if (adapter.switches.Supports(InterfaceSupport::Interface30)) size += VideoDeviceSize;
    return size;
}

HRESULT CreateDevice(HandleRecord* handle, const ddi::CreateDeviceArguments* arguments) {
    return Guard([&] {
        Adapter& adapter = ObjectFromHandle<Adapter>(handle);
        adapter.version = ddi::VersionOf(*Require(arguments));
        if (!ddi::VersionOf(*arguments).IsDirect3D12()) throw Exception(E_INVALIDARG);
        BindEscape(adapter, *arguments);
        CreateThroughRecord<Device>(arguments->device, adapter, *arguments, PerformanceToolCalls);
    });
}

void DestroyDevice(HandleRecord* device) {
    if (device != nullptr) DestroyThroughRecord<Device>(device);
}

}  // namespace BRIVO

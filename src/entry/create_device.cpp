#include "entry/create_device.h"

#include "cmdlist/query/query_kernels.h"
#include "core/adapter.h"
#include "core/device.h"
#include "core/kernel_notification.h"
#include "entry/ddi_tables.h"
#include "entry/performance_calls.h"
#include "passes/client.h"

namespace BRIVO {

namespace {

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

PassObjects ChosenPasses(const ControlPanelSettings& panel) {
    return {.antiAliasing = panel.antiAliasingLevel != 0, .sharpening = panel.sharpeningLevel != 0};
}

// Creates the device's objects of the post-processing passes. If that fails for a pass, the device works
// without it.
void CreateAuxPassObjects(Device& device) noexcept {
    const ControlPanelSettings& panel = device.adapter.controlPanel;
    const PassObjects chosen = ChosenPasses(panel);
    if (!chosen.antiAliasing && !chosen.sharpening) return;

    passes::Host host{.device = device.handle,
                      .runtimeDevice = device.runtimeHandle,
                      .kernel = device.kernel,
                      .pagingQueue = device.memory.PagingQueue(),
                      .pagingFence = device.memory.PagingFence()};
    constexpr auto Version = ddi::DdiVersion::Of(passes::TableInterface, ddi::DdiVersion::LastBuild);
    FillDeviceCoreTable(Version, host.tables.deviceCore.data());
    FillDirectListTable(Version, host.tables.commandList);
    device.passObjects.CreateDeviceObjects(chosen, host,
                                           panel.sharpeningLevel == 1 ? panel.sharpeningStrength : 0);

    if (device.passObjects.antiAliasing == nullptr)
        device.passes.antiAliases = device.passes.replacesMultisampling = false;
    if (device.passObjects.sharpening == nullptr) device.passes.sharpens = false;
}

// Does the steps that need a valid handle: the passes call entries with it, and so may tools that are
// notified of the device.
void FinishDevice(Device& device) {
    device.queryResolveKernels = std::make_shared<QueryResolveKernelSet>();
    CreateAuxPassObjects(device);
    device.tools.AnnounceDevice();
    if (device.adapter.profile.ContextCreationSwitch) NotifyKernelDriver(device);
    if (device.version.HasVideoDevice()) device.video = std::make_unique<VideoDevice>(device);
}

}  // namespace

std::size_t CalcPrivateDeviceSize(HandleRecord* handle, const void*) {
    if (handle == nullptr || handle->object == nullptr) return 0;
    const Adapter& adapter = *static_cast<Adapter*>(handle->object);
    std::size_t size = sizeof(HandleRecord) + ChosenPasses(adapter.controlPanel).GetDeviceObjectSize();
    if (adapter.switches.Supports(InterfaceSupport::Interface30)) size += GetVideoDevicePrivateSize();
    return size;
}

HRESULT CreateDevice(HandleRecord* handle, const ddi::CreateDeviceArguments* arguments) {
    return Guard([&] {
        Adapter& adapter = ObjectFromHandle<Adapter>(handle);
        adapter.version = ddi::VersionOf(*Require(arguments));
        if (!ddi::VersionOf(*arguments).IsDirect3D12()) throw Exception(E_INVALIDARG);
        BindEscape(adapter, *arguments);
        Device& device =
            CreateThroughRecord<Device>(arguments->device, adapter, *arguments, PerformanceToolCalls);
        const HRESULT result = Guard([&] { FinishDevice(device); });
        if (Failed(result)) DestroyDevice(arguments->device);
        ThrowIfFailed(result);
    });
}

void DestroyDevice(HandleRecord* device) {
    if (device != nullptr) DestroyThroughRecord<Device>(device);
}

}  // namespace BRIVO

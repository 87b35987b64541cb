#include "core/video_device.h"

#include <algorithm>
#include <string_view>

#include "core/adapter.h"
#include "core/device.h"
#include "core/trace_provider.h"

namespace BRIVO {

namespace {

// Returns a number from the driver's registry key; 0 if it does not exist.
u32 QueryDriverRegistryValue(const Adapter& adapter, std::u16string_view name) {
    constexpr u32 DriverKey = 1;
    ddi::RegistryQuery query{.type = DriverKey, .flags = 1, .valueType = ddi::RegistryQuery::Dword};
    std::copy(name.begin(), name.end(), query.name);
    ddi::QueryAdapterInfoArguments arguments{1, &query, sizeof query};
    const auto* callbacks = adapter.callbacks;
    if (callbacks == nullptr || callbacks->QueryAdapterInfo == nullptr) return 0;
    if (callbacks->QueryAdapterInfo(adapter.block.runtimeAdapter, &arguments) != S_OK) return 0;
    return query.status == 0 ? query.value : 0;
}

// The size of the runtime's table of kernel callbacks, which has grown with its interfaces.
std::size_t KernelCallbackBytes(u32 interface) {
    if (interface >= ddi::Interface60) return sizeof(siblings::VideoDeviceContext::kernelCallbacks);
    if (interface >= ddi::Interface50) return 512;
    return interface >= ddi::Interface40 ? 504 : 496;
}

siblings::VideoDeviceCreation DescribeCreation(const Device& device) {
    const RuntimeMemory& memory = device.memory;
    return {
        .version = static_cast<u32>(device.version.word),
        .device = device.handle,
        .services = &device.adapter.video.services,
        .pagingQueue = memory.PagingQueue(),
        .pagingFence = memory.PagingFence(),
        .pagingFenceValue = memory.PagingFenceValue(),
        .coreLayer = device.coreLayer,
        .layouts = &memory.Layouts(),
        .adapterCallbacks = device.adapter.callbacks,
    };
}

}  // namespace

VideoDevice::VideoDevice(const Device& device) : handle_(device.handle) {
    context_.adapter = &device.adapter;
    context_.runtimeDevice = device.runtimeHandle;
    context_.creation = DescribeCreation(device);
    std::memcpy(context_.kernelCallbacks, device.kernel, KernelCallbackBytes(device.version.Interface()));
    if (device.version.CanDisableCodecs()) {
        context_.withoutHevc = static_cast<u8>(QueryDriverRegistryValue(device.adapter, u"DisableHevcCodec"));
        context_.withoutVp9 = static_cast<u8>(QueryDriverRegistryValue(device.adapter, u"DisableVp9Codec"));
        context_.withoutAv1 = static_cast<u8>(QueryDriverRegistryValue(device.adapter, u"DisableAv1Codec"));
    }
    context_.word1716 = -53;
    std::fill(std::begin(context_.words5448), std::end(context_.words5448), 1);
    context_.word5464 = 1;
    if (device.switches.videoGetsRegistryPath) SetVideoRegistryPath(device.adapter.block);
    RegisterTraceProvider();
    context_.device = handle_;
    handle_->reserved[0] = reinterpret_cast<u64>(&context_);
}

// Gives the module the path of the driver's registry key, relative to the machine's root. Does nothing if the
// key lies elsewhere.
void VideoDevice::SetVideoRegistryPath(const ddi::FrontEndAdapterBlock& block) {
    constexpr std::string_view Root = "\\REGISTRY\\MACHINE\\";
    const std::string_view key(block.driverKey, std::ranges::find(block.driverKey, '\0'));
    if (!key.starts_with(Root)) return;
    registryPath_ = key.substr(Root.size());
    context_.registryPath = registryPath_.c_str();
    context_.registryPathLength = registryPath_.size();
}

VideoDevice::~VideoDevice() {
    handle_->reserved[0] = 0;
    UnregisterTraceProvider();
}

}  // namespace BRIVO

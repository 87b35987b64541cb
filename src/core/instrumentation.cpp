#include "core/instrumentation.h"

#include "core/adapter.h"
#include "core/device.h"
#include "core/monitored_fence.h"
#include "platform/module.h"

namespace BRIVO {

namespace {

using siblings::VtrakBuffer;
using siblings::VtrakResult;

VtrakResult Allocate(ToolBuffers& buffers, u64 size, u32 asked, VtrakBuffer& buffer) {
    const HRESULT result = Guard([&] {
        const InternalBuffer& block = buffers.Allocate(size);
        buffer = {const_cast<InternalBuffer*>(&block), block.cpuAddress, block.gpuAddress, asked};
    });
    return result == S_OK ? siblings::VtrakOk : siblings::VtrakNoMemory;
}

VtrakResult AllocateBuffer(void* device, u32 size, VtrakBuffer* buffer) {
    if (device == nullptr || buffer == nullptr) return siblings::VtrakInvalid;
    const VtrakResult result =
        Allocate(static_cast<Device*>(device)->toolBuffers, base::AlignUp(u64{size}, 4096), size, *buffer);
    buffer->gpuAddress = base::CanonicalAddress(buffer->gpuAddress);
    return result;
}

VtrakResult AllocateKernelBuffer(void* device, u32 size, VtrakBuffer* buffer) {
    constexpr u64 Prefetched = 512;  // the GPU reads ahead, beyond the end of a kernel
    if (device == nullptr || buffer == nullptr) return siblings::VtrakInvalid;
    return Allocate(static_cast<Device*>(device)->toolKernels, size + Prefetched, size, *buffer);
}

template <ToolBuffers Device::* Buffers>
VtrakResult FreeBuffer(void* device, VtrakBuffer* buffer) {
    if (device == nullptr || buffer == nullptr) return siblings::VtrakInvalid;
    const bool isFreed = (static_cast<Device*>(device)->*Buffers).Free(buffer->handle);
    return isFreed ? siblings::VtrakOk : siblings::VtrakFailed;
}

Instrumentation* InstrumentationOf(void* device) {
    return device == nullptr ? nullptr : &static_cast<Device*>(device)->adapter.instrumentation;
}

VtrakResult WaitForQueue(void* device, u64 queue, u64 fenceValue) {
    Instrumentation* instrumentation = InstrumentationOf(device);
    const bool isWaitedFor = instrumentation != nullptr &&
                             instrumentation->WaitForQueue(*static_cast<Device*>(device), queue, fenceValue);
    return isWaitedFor ? siblings::VtrakOk : siblings::VtrakFailed;
}

VtrakResult HasQueueReached(void* device, u64 queue, u64 fenceValue, bool* answer) {
    Instrumentation* instrumentation = InstrumentationOf(device);
    const bool isAnswered = instrumentation != nullptr && answer != nullptr &&
                            instrumentation->HasQueueReached(queue, fenceValue, answer);
    return isAnswered ? siblings::VtrakOk : siblings::VtrakFailed;
}

constexpr siblings::VtrakServices Services = {
    AllocateBuffer, AllocateKernelBuffer, FreeBuffer<&Device::toolBuffers>, FreeBuffer<&Device::toolKernels>,
    WaitForQueue,   HasQueueReached,
};

// The tool's own number for the GPU.
u32 PlatformOf(u32 productFamily) {
    switch (productFamily) {
        case 11:
            return 1;
        case 12:
            return 2;
        case 15:
        case 16:
            return 4;
        case 17:
        case 3077:
        case 3079:
            return 5;
        case 18:
            return 6;
        default:
            return 0;
    }
}

}  // namespace

u64 Instrumentation::NextSerial() {
    static std::atomic<u64> last = 0;
    return ++last;
}

Instrumentation::Instrumentation(const ddi::FrontEndAdapterBlock& block) {
    const platform::Module tool = platform::Module::FindLoaded("Vtrak");
    auto* open = tool.Entry<siblings::OpenVtrakEntry>("OpenVtrak");
    if (open == nullptr) return;
    siblings::OpenVtrakArguments arguments{
        .platform = PlatformOf(block.platform.productFamily),
        .deviceId = block.platform.deviceId,
        .version = 0x50003,
        .one = 1,
        .services = &Services,
        .entries = &entries_,
    };
    u32 result = 1;
    static_cast<void>(Guard([&] { result = open(&arguments); }));
    isAttached_ = result == 0;
    if (isAttached_) {
        context_ = arguments.context;
    } else {
        entries_ = {};
    }
}

void Instrumentation::ReportKernelToInstrumentation(Device& device, u64 serial, u32 kind, u32 simdWidth,
                                                    u64 identifier, std::span<const u8> code) const {
    if (entries_.ReportKernel == nullptr) return;
    constexpr u8 Nothing[16]{};
    const siblings::VtrakKernelReport report{
        .kind = kind,
        .simdWidth = simdWidth,
        .pipeline = serial,
        .size = code.size(),
        .identifier = identifier,
        .binary = reinterpret_cast<u64>(code.data()),
        .reserved56 = Nothing,
    };
    entries_.ReportKernel(&device, &report, code.data(), code.size());
}

void Instrumentation::NotifyInstrumentationOfDraw(Device& device, u64 pipeline, u64 list, u64 number) const {
    if (entries_.NotifyDraw != nullptr) entries_.NotifyDraw(&device, pipeline, list, number);
}

std::optional<u32> Instrumentation::SubstituteKernel(Device& device, u64 kernel, u64 pipeline, u64 list,
                                                     u64 number) const {
    constexpr u32 Unchanged = ~0u;
    u32 start = Unchanged;
    if (entries_.SubstituteKernel != nullptr)
        entries_.SubstituteKernel(&device, kernel, pipeline, 0, list, number, &start);
    return start != Unchanged ? std::optional(start) : std::nullopt;
}

void Instrumentation::AddQueue(u64 queue, const MonitoredFence& fence) {
    std::lock_guard lock(mutex_);
    queues_.emplace(queue, &fence);
}

void Instrumentation::RemoveQueue(u64 queue) {
    std::lock_guard lock(mutex_);
    queues_.erase(queue);
}

bool Instrumentation::WaitForQueue(const Device& device, u64 queue, u64 fenceValue) {
    u32 fence = 0;
    {
        std::lock_guard lock(mutex_);
        const auto found = queues_.find(queue);
        if (found == queues_.end()) return false;
        fence = found->second->Handle();
    }
    // The queue may be destroyed meanwhile, so the wait uses only the fence's handle, not its object.
    const ddi::WaitFromCpuArguments request{.count = 1, .fences = &fence, .values = &fenceValue};
    return device.kernel->WaitFromCpu(device.runtimeHandle, &request) == S_OK;
}

bool Instrumentation::HasQueueReached(u64 queue, u64 fenceValue, bool* answer) {
    std::lock_guard lock(mutex_);
    const auto found = queues_.find(queue);
    if (found == queues_.end()) return false;
    *answer = found->second->HasReached(fenceValue);
    return true;
}

}  // namespace BRIVO

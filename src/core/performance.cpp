#include "core/performance.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

using siblings::PerformanceCommand;

void RequireSuccess(bool isDone, SourcePlace place = SourcePlace::Here()) {
    if (!isDone) throw Exception(E_FAIL, place);
}

// Returns the size of the memory that the queries need; 0 if they are disabled.
u64 SizeOf(const siblings::PerformanceEntries& module, const siblings::PerformanceQueryRequest& request) {
    constexpr u32 SizeOfQuery = 1;
    if (request.isDisabled != 0) return 0;
    u32 parameters[SizeOfQuery + 1]{};  // only the last is used, but the module must return both
    for (u32 i = 0; i < std::size(parameters); ++i)
        RequireSuccess(module.GetParameter != nullptr && module.GetParameter(i, &parameters[i]) == 0);
    return u64{parameters[SizeOfQuery]} * request.count;
}

// The tools' own class for the GPU.
u32 DeviceClass(u32 productFamily) {
    switch (productFamily) {
        case 12:
            return 1;
        case 15:
        case 16:
            return 4;
        default:
            return 0;
    }
}

}  // namespace

PerformanceCounterBuffer::PerformanceCounterBuffer(const Device& device,
                                                   const siblings::PerformanceQueryRequest& request)
    : count(request.count),
      isRegistered(request.isDisabled == 0),
      pool_(device.memory, MemoryKind::Buffer, MemoryUsage::PerformanceCounters),
      block_(pool_.TakeOwned(SizeOf(device.performance.Module(), request))) {
    if (!isRegistered) return;
    if (block_ != nullptr) {
        std::memset(block_->cpuAddress, 0, block_->size);
        memory_.gpuAddress = block_->gpuAddress;
        memory_.cpuAddress = reinterpret_cast<u64>(block_->cpuAddress);
    }

    const auto enter = device.performance.Module().RegisterQueries;
    const siblings::PerformanceRegistration registration{device.performance.Context(),
                                                         PerformanceCommand::Query, count};
    RequireSuccess(enter != nullptr && enter(&registration, &memory_.registration) == 0);
}

PerformanceInterface::PerformanceInterface(const Device& device, const PerformanceCalls& calls)
    : device_(device) {
    if (!device.switches.performanceModules) return;
    // Failures are ignored: the device also works without a tool.
    static_cast<void>(Guard([&] {
        if (CreateContext()) OfferCalls(calls);
    }));
}

bool PerformanceInterface::CreateContext() {
    const ddi::FrontEndAdapterBlock& block = device_.adapter.block;
    platform::Module module = siblings::LoadDriverStoreLibrary(block, "qrdml64.dll");
    auto* create = module.Entry<siblings::CreatePerformanceContextEntry>("ContextCreate_1_0");
    if (create == nullptr || module.Symbol("ContextDelete_1_0") == nullptr) return false;

    const siblings::PerformanceOptions options{.word8 = 1, .word16 = 2};
    const siblings::PerformanceContextDescription description{
        .device = &device_.handle,
        .runtimeDevice = device_.runtimeHandle,
        .runtimeAdapter = block.runtimeAdapter,
        .Escape = device_.kernel->Escape,
        .one = 1,
        .options = &options,
        .three = 3,
        .second = secondEntries_,
        .entries = &entries_,
    };
    constexpr u64 Version = 4;
    const u64 versionAndClass = Version | u64{DeviceClass(block.platform.productFamily)} << 32;
    if (create(versionAndClass, &description, &context_, const_cast<Device*>(&device_)) != 0) return false;
    counters_ = std::move(module);
    return true;
}

void PerformanceInterface::OfferCalls(const PerformanceCalls& calls) {
    discovery_ = siblings::LoadDriverStoreLibrary(device_.adapter.block, "qrdmd64.dll");
    auto* open = discovery_.Entry<siblings::OpenPerformanceEntry>("OpenPerformanceInterface");
    if (open == nullptr) return;
    block_ = {
        .device = device_.handle,
        .deviceCalls = calls.ofDevices,
        .listCalls = calls.ofLists,
        .bundleCalls = calls.ofBundles,
        .queueCalls = calls.ofQueues,
    };
    const siblings::OpenPerformanceArguments arguments{.device = device_.handle, .interface = &block_};
    isOpened_ = open(&arguments) == 0;
}

PerformanceInterface::~PerformanceInterface() {
    if (!counters_) return;
    auto* const deleteContext = counters_.Entry<siblings::DeletePerformanceContextEntry>("ContextDelete_1_0");
    static_cast<void>(Guard([&] { Require(deleteContext)(context_); }));
}

void PerformanceInterface::Enable(u64 toolContext) {
    toolContext_ = toolContext;
    isEnabled_ = true;
}

void PerformanceInterface::RequireEnabled() const {
    if (!isEnabled_) throw Exception(E_ACCESSDENIED);
}

void PerformanceInterface::Close() noexcept {
    Notify(Destroyed, device_.handle);
    isOpened_ = isEnabled_ = false;
}

u64 PerformanceInterface::CreateHandle() {
    constexpr u32 Kind = 30000;
    const siblings::PerformanceRegistration request{context_, Kind, 0};
    u64 handle = 0;
    RequireSuccess(entries_.CreateHandle != nullptr && entries_.CreateHandle(&request, &handle) == 0);
    std::lock_guard lock(mutex_);
    handles_.push_back(handle);
    return handle;
}

HRESULT PerformanceInterface::DestroyHandle(u64 handle) {
    {
        std::lock_guard lock(mutex_);
        if (std::erase(handles_, handle) == 0) return S_OK;
    }
    return entries_.DestroyHandle != nullptr && entries_.DestroyHandle(handle) == 0 ? S_OK : E_FAIL;
}

bool PerformanceInterface::CheckSubmission(u64 handle) const {
    {
        std::lock_guard lock(mutex_);
        if (std::find(handles_.begin(), handles_.end(), handle) == handles_.end()) return false;
    }
    const u32 zero = 0;
    RequireSuccess(entries_.CheckSubmission != nullptr && entries_.CheckSubmission(handle, &zero) == 0);
    return true;
}

void PerformanceInterface::SetCallback(u32 event, u64 callback) {
    if (event > Destroyed) throw Exception(E_INVALIDARG);
    const bool isKnown = event == QueueCreated || event == ListCreated || event == Destroyed;
    if (isKnown) callbacks_[event] = reinterpret_cast<siblings::PerformanceNotification*>(callback);
}

void PerformanceInterface::Notify(Event event, const HandleRecord* handle, u32 kind) const noexcept {
    siblings::PerformanceNotification* const callback = callbacks_[event];
    if (!isEnabled_ || callback == nullptr) return;
    const siblings::PerformanceObject object{toolContext_, handle};
    static_cast<void>(Guard([&] { callback(&object, kind); }));
}

}  // namespace BRIVO

#include "sim/runtime/runtime.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "siblings/skm.h"
#include "sim/allocations.h"

namespace sim {

namespace {

// Only arguments that point to records are logged.
template <class Argument>
void AppendRecord(std::vector<u8>& bytes, Argument argument) {
    if constexpr (std::is_class_v<std::remove_pointer_t<Argument>>) {
        const u8* record = reinterpret_cast<const u8*>(argument);
        bytes.insert(bytes.end(), record, record + sizeof *argument);
    }
}

}  // namespace

Runtime::Runtime() {
    using Kernel = KernelDriver;
    adapterCallbacks.QueryAdapterInfo = [](u64 handle, auto* a) {
        return Serve(handle, "QueryAdapterInfo", &Runtime::QueryAdapterInfo, a);
    };

    ddi::KernelCallbacks& k = kernelCallbacks;
    k.Allocate = [](u64 handle, auto* a) {
        return Serve(handle, "Allocate", &Kernel::Allocate<ddi::AllocationDescription>, a);
    };
    k.Deallocate = [](u64 handle, auto* a) { return Release(handle, "Deallocate", &Kernel::Deallocate, a); };
    k.SetDisplayMode = [](u64 handle, auto* a) {
        return Serve(handle, "SetDisplayMode", &Runtime::SetDisplayMode, a);
    };
    k.Escape = [](u64 handle, auto* a) {
        const siblings::SkmMappingOperation* operation = Kernel::MappingOperationIn(*a);
        const bool releases = operation != nullptr && operation->kind == operation->ReleaseRange;
        return releases ? Release(handle, "Escape", &Runtime::Escape, a)
                        : Serve(handle, "Escape", &Runtime::Escape, a);
    };
    k.DestroyContext = [](u64 handle, auto* a) {
        return Release(handle, "DestroyContext", &Kernel::DestroyContext, a);
    };
    k.DestroyFence = [](u64 handle, auto* a) {
        return Release(handle, "DestroyFence", &Kernel::DestroyFence, a);
    };
    k.CreateFence = [](u64 handle, auto* a) { return Serve(handle, "CreateFence", &Kernel::CreateFence, a); };
    k.MakeResident = [](u64 handle, auto* a) {
        return Serve(handle, "MakeResident", &Kernel::MakeResident, a);
    };
    k.Evict = [](u64 handle, auto* a) { return Serve(handle, "Evict", &Kernel::Evict, a); };
    k.WaitFromCpu = [](u64 handle, auto* a) { return Serve(handle, "WaitFromCpu", &Kernel::WaitFromCpu, a); };
    k.WaitFromGpu = [](u64 handle, auto* a) { return Serve(handle, "WaitFromGpu", &Kernel::WaitFromGpu, a); };
    k.CreatePagingQueue = [](u64 handle, auto* a) {
        return Serve(handle, "CreatePagingQueue", &Kernel::CreatePagingQueue, a);
    };
    k.DestroyPagingQueue = [](u64 handle, auto* a) {
        return Release(handle, "DestroyPagingQueue", &Kernel::DestroyPagingQueue, a);
    };
    k.Lock = [](u64 handle, auto* a) { return Serve(handle, "Lock", &Kernel::Lock, a); };
    k.Unlock = [](u64 handle, auto* a) { return Release(handle, "Unlock", &Kernel::Unlock, a); };
    k.ReserveGpuAddress = [](u64 handle, auto* a) {
        return Serve(handle, "ReserveGpuAddress", &Kernel::ReserveGpuAddress, a);
    };
    k.MapGpuAddress = [](u64 handle, auto* a) {
        return Serve(handle, "MapGpuAddress", &Kernel::MapGpuAddress, a);
    };
    k.FreeGpuAddress = [](u64 handle, auto* a) {
        return Release(handle, "FreeGpuAddress", &Kernel::FreeGpuAddress, a);
    };
    k.UpdateGpuAddress = [](u64 handle, auto* a) {
        return Serve(handle, "UpdateGpuAddress", &Kernel::UpdateGpuAddress, a);
    };
    k.CreateContext = [](u64 handle, auto* a) {
        return Serve(handle, "CreateContext", &Runtime::CreateContext, a);
    };
    k.Submit = [](u64 handle, auto* a) { return Serve(handle, "Submit", &Runtime::Submit, a); };
    k.Deallocate2 = k.Deallocate;
    k.SignalFromGpu = [](u64 handle, auto* a) {
        return Serve(handle, "SignalFromGpu", &Kernel::SignalFromGpu, a);
    };
    k.UpdateAllocationProperty = [](u64 handle, auto* a) {
        return Serve(handle, "UpdateAllocationProperty", &Kernel::UpdateAllocationProperty, a);
    };
    k.CreateHardwareQueue = [](u64 handle, auto* a) {
        return Serve(handle, "CreateHardwareQueue", &Kernel::CreateHardwareQueue, a);
    };
    k.HardwareSubmit = [](u64 handle, auto* a) {
        return Serve(handle, "HardwareSubmit", &Runtime::HardwareSubmit, a);
    };
    k.HardwareWait = [](u64 handle, auto* a) {
        return Serve(handle, "HardwareWait", &Kernel::HardwareWait, a);
    };
    k.HardwareSignal = [](u64 handle, auto* a) {
        return Serve(handle, "HardwareSignal", &Kernel::HardwareSignal, a);
    };
    k.ReportHardwareMarkers = [](u64 handle, auto* a) {
        return Serve(handle, "ReportHardwareMarkers", &Kernel::ReportHardwareMarkers, a);
    };

    ddi::CoreLayerCallbacks& c = coreLayerCallbacks;
    c.SetError = SetError;
    c.SetCommandListError = SetError;
    c.SetCommandListDdiTable = SetCommandListDdiTable;
    c.CreateContext = k.CreateContext;
    c.DestroyContext = k.DestroyContext;
    c.MakeResident = [](u64 handle, u64 queue, auto* a) {
        return Serve(handle, "MakeResident", &Runtime::MakeResident, queue, a);
    };
    c.Evict = k.Evict;
    c.Reclaim = [](u64 handle, u64 queue, auto* a) {
        return Serve(handle, "Reclaim", &Runtime::Reclaim, queue, a);
    };
    c.Offer = [](u64 handle, auto* a) { return Serve(handle, "Offer", &Kernel::Offer, a); };
    c.Allocate = [](u64 handle, auto* a) {
        return Serve(handle, "Allocate", &Kernel::Allocate<ddi::AllocationDescription2>, a);
    };
    c.Deallocate = k.Deallocate2;
    c.CreateHardwareQueue = k.CreateHardwareQueue;
    c.QueueBackgroundWork = QueueBackgroundWork;

    shaderCacheCallbacks.Find = [](u64 handle, u64, u64, const void* key, u64 keyLength, void* value,
                                   u64* length) {
        return Serve(handle, "FindShader", &Runtime::FindShader, key, keyLength, value, length);
    };
    shaderCacheCallbacks.Store = [](u64 handle, u64, u64, const void* key, u64 keyLength, const void* value,
                                    u64 length) {
        return Serve(handle, "StoreShader", &Runtime::StoreShader, key, keyLength, value, length);
    };
}

// Handles

u64 Runtime::NewHandle() {
    std::lock_guard lock(kernel.mutex);
    return reinterpret_cast<u64>(&handles_.emplace_back(Handle{this, {}, 0}));
}

Runtime::Handle& Runtime::Resolve(u64 handle) {
    if (handle == 0) {
        std::fputs("The driver calls the runtime with a null handle.\n", stderr);
        std::abort();
    }
    return *reinterpret_cast<Handle*>(handle);
}

void Runtime::SetError(u64 handle, HRESULT result) {
    const OutsideDriver outside;
    Handle& object = Resolve(handle);
    std::lock_guard lock(object.runtime->kernel.mutex);
    object.errors.push_back(result);
}

std::vector<HRESULT> Runtime::TakeErrors(u64 handle) {
    std::lock_guard lock(kernel.mutex);
    return std::exchange(Resolve(handle).errors, {});
}

bool Runtime::HasErrors(u64 handle) {
    std::lock_guard lock(kernel.mutex);
    return !Resolve(handle).errors.empty();
}

void Runtime::SetCommandListDdiTable(u64 commandList, u64 table) {
    Handle& object = Resolve(commandList);
    std::lock_guard lock(object.runtime->kernel.mutex);
    object.table = table;
}

u64 Runtime::CommandListTable(u64 commandList) {
    std::lock_guard lock(kernel.mutex);
    return Resolve(commandList).table;
}

// Calls

template <class Owner, class... Parameters, class... Arguments>
HRESULT Runtime::CarryOut(HRESULT (Owner::*work)(Parameters...), Arguments... arguments) {
    HRESULT result = S_OK;
    const HRESULT refusal = BRIVO::Guard([&] {
        if constexpr (std::is_same_v<Owner, Runtime>) {
            result = (this->*work)(arguments...);
        } else {
            result = (kernel.*work)(arguments...);
        }
    });
    return Failed(refusal) ? refusal : result;
}

template <class Owner, class... Parameters, class... Arguments>
HRESULT Runtime::Serve(u64 handle, const char* name, HRESULT (Owner::*work)(Parameters...),
                       Arguments... arguments) {
    const OutsideDriver outside;
    Runtime& runtime = *Resolve(handle).runtime;
    std::lock_guard lock(runtime.kernel.mutex);
    const auto failure = runtime.TakeFailure(name, true);
    const HRESULT result = failure ? *failure : runtime.CarryOut(work, arguments...);
    runtime.Log(name, result, arguments...);
    return result;
}

template <class Owner, class... Parameters, class... Arguments>
HRESULT Runtime::Release(u64 handle, const char* name, HRESULT (Owner::*work)(Parameters...),
                         Arguments... arguments) {
    const OutsideDriver outside;
    Runtime& runtime = *Resolve(handle).runtime;
    std::lock_guard lock(runtime.kernel.mutex);
    const HRESULT result = runtime.CarryOut(work, arguments...);
    runtime.Log(name, result, arguments...);
    return runtime.TakeFailure(name, false).value_or(result);
}

template <class... Arguments>
void Runtime::Log(const char* name, HRESULT result, Arguments... arguments) {
    if (!keepsLog) return;
    calls_.push_back({name, result, {}});
    (AppendRecord(calls_.back().arguments, arguments), ...);
}

std::vector<Runtime::Call> Runtime::Calls() const {
    std::lock_guard lock(kernel.mutex);
    return calls_;
}

std::vector<std::string> Runtime::CallNames() const {
    std::lock_guard lock(kernel.mutex);
    std::vector<std::string> names;
    for (const Call& call : calls_) names.emplace_back(call.name);
    return names;
}

std::size_t Runtime::CallCount(std::string_view name) const {
    std::lock_guard lock(kernel.mutex);
    return static_cast<std::size_t>(
        std::count_if(calls_.begin(), calls_.end(), [&](const Call& call) { return call.name == name; }));
}

void Runtime::KeepPrivateData(const char* name, const void* data, u32 size) {
    if (!keepsLog) return;
    const u8* bytes = static_cast<const u8*>(data);
    privateData_.emplace_back(name, std::vector<u8>(bytes, bytes + size));
}

std::vector<std::vector<u8>> Runtime::PrivateData(std::string_view name) const {
    std::lock_guard lock(kernel.mutex);
    std::vector<std::vector<u8>> found;
    for (const auto& [call, data] : privateData_) {
        if (call == name) found.push_back(data);
    }
    return found;
}

void Runtime::ClearLog() {
    std::lock_guard lock(kernel.mutex);
    calls_.clear();
    privateData_.clear();
    fallibleCalls_ = 0;
    failedCall_.clear();
}

// Failures

void Runtime::Fail(std::string_view name, u64 n, HRESULT result) {
    std::lock_guard lock(kernel.mutex);
    failures_.push_back({std::string(name), n, result});
}

void Runtime::FailAny(u64 n, HRESULT result) {
    Fail({}, n, result);
}

bool Runtime::CancelFailures() {
    std::lock_guard lock(kernel.mutex);
    return !std::exchange(failures_, {}).empty();
}

std::optional<HRESULT> Runtime::TakeFailure(std::string_view name, bool isFallible) {
    fallibleCalls_ += isFallible;
    std::optional<HRESULT> result;
    for (PlannedFailure& failure : failures_) {
        const bool isMeant = failure.name.empty() ? isFallible : failure.name == name;
        if (isMeant && --failure.remaining == 0) {
            result = failure.result;
            failedCall_ = name;
        }
    }
    std::erase_if(failures_, [](const PlannedFailure& failure) { return failure.remaining == 0; });
    return result;
}

u64 Runtime::FallibleCallCount() const {
    std::lock_guard lock(kernel.mutex);
    return fallibleCalls_;
}

std::string Runtime::FailedCall() const {
    std::lock_guard lock(kernel.mutex);
    return failedCall_;
}

std::string Runtime::Alive() const {
    std::lock_guard lock(kernel.mutex);
    return kernel.Alive();
}

std::vector<std::string> Runtime::TakeProblems() {
    std::lock_guard lock(kernel.mutex);
    return std::exchange(kernel.problems, {});
}

// Callbacks that the runtime handles, at least in part

HRESULT Runtime::CreateContext(ddi::CreateContextArguments* arguments) {
    KeepPrivateData("CreateContext", arguments->privateData, arguments->privateDataSize);
    return kernel.CreateContext(arguments);
}

HRESULT Runtime::Submit(const ddi::SubmitArguments* arguments) {
    KeepPrivateData("Submit", arguments->privateData, arguments->privateDataSize);
    return kernel.Submit(arguments);
}

HRESULT Runtime::HardwareSubmit(const ddi::HardwareSubmitArguments* arguments) {
    KeepPrivateData("HardwareSubmit", arguments->privateData, arguments->privateDataSize);
    return kernel.HardwareSubmit(arguments);
}

u32 Runtime::KernelQueueOf(u64 pagingQueue) {
    // A queue that the driver has created itself has a handle of the kernel-mode driver, which checks it.
    if (pagingQueue == static_cast<u32>(pagingQueue)) return static_cast<u32>(pagingQueue);
    if (pagingQueue != PagingQueueHandle) kernel.Refuse("The runtime has no such paging queue.");
    return kernel.runtimePagingQueue;
}

HRESULT Runtime::MakeResident(u64 pagingQueue, ddi::MakeResidentArguments* arguments) {
    arguments->pagingQueue = KernelQueueOf(pagingQueue);
    return kernel.MakeResident(arguments);
}

HRESULT Runtime::Reclaim(u64 pagingQueue, ddi::ReclaimArguments* arguments) {
    return kernel.Reclaim(KernelQueueOf(pagingQueue), arguments);
}

HRESULT Runtime::SetDisplayMode(const ddi::SetDisplayModeArguments* arguments) {
    kernel.FindAllocation(arguments->allocation);
    return S_OK;
}

HRESULT Runtime::Escape(ddi::EscapeArguments* arguments) {
    constexpr u32 AllEscapeFlags = 0xEF;
    kernel.RefuseFlags("An escape", static_cast<u32>(arguments->flags), AllEscapeFlags);
    kernel.RefuseUnlessZero("An escape", {arguments->flags >> 32, arguments->context});
    KeepPrivateData("Escape", arguments->data, arguments->size);
    if (escape) return escape(arguments->data, arguments->size);
    siblings::SkmMappingOperation* operation = KernelDriver::MappingOperationIn(*arguments);
    return operation != nullptr ? kernel.CarryOut(*operation) : S_OK;
}

HRESULT Runtime::QueryAdapterInfo(ddi::QueryAdapterInfoArguments* arguments) {
    constexpr u32 Registry = 1, AdapterKey = 1, TranslatesPath = 1;
    if (arguments->type != Registry || arguments->recordSize != sizeof(ddi::RegistryQuery))
        kernel.Refuse("Unknown adapter query.");
    auto* query = static_cast<ddi::RegistryQuery*>(arguments->record);
    if (query->type != AdapterKey || query->valueType != ddi::RegistryQuery::Dword)
        kernel.Refuse("Unknown registry query.");
    kernel.RefuseFlags("A registry query", query->flags, TranslatesPath);
    kernel.RefuseUnlessZero("A registry query", {query->reserved[0]});
    const auto value = driverKey.find(query->name);
    query->status = value == driverKey.end();
    if (value != driverKey.end()) query->value = value->second;
    return S_OK;
}

// The shader cache

HRESULT Runtime::FindShader(const void* key, u64 keyLength, void* value, u64* length) {
    const auto entry = shaderCache.find({static_cast<const char*>(key), keyLength});
    if (entry == shaderCache.end()) return DXGI_ERROR_NOT_FOUND;
    const u64 room = std::exchange(*length, entry->second.size());
    if (room < *length) return DXGI_ERROR_MORE_DATA;
    std::memcpy(value, entry->second.data(), *length);
    return S_OK;
}

HRESULT Runtime::StoreShader(const void* key, u64 keyLength, const void* value, u64 length) {
    const u8* bytes = static_cast<const u8*>(value);
    shaderCache[{static_cast<const char*>(key), keyLength}].assign(bytes, bytes + length);
    return S_OK;
}

// Background work

HRESULT Runtime::QueueBackgroundWork(u64 device, void (*run)(void*), void (*discard)(void*), void* context) {
    const OutsideDriver outside;
    Runtime& runtime = *Resolve(device).runtime;
    {
        std::lock_guard lock(runtime.kernel.mutex);
        const HRESULT result = runtime.background == Background::Refuse
                                   ? E_FAIL
                                   : runtime.TakeFailure("QueueBackgroundWork", true).value_or(S_OK);
        runtime.Log("QueueBackgroundWork", result);
        if (Failed(result)) return result;
        runtime.backgroundWork_.push_back({run, discard, context});
    }
    if (runtime.background == Background::RunAtOnce) runtime.RunBackgroundWork();
    return S_OK;
}

std::size_t Runtime::FinishBackgroundWork(void (*BackgroundWork::*routine)(void*)) {
    for (std::size_t count = 0;; ++count) {
        BackgroundWork work;
        {
            std::lock_guard lock(kernel.mutex);
            if (backgroundWork_.empty()) return count;
            work = backgroundWork_.front();
            backgroundWork_.pop_front();
        }
        const InsideDriver inside;
        (work.*routine)(work.context);
    }
}

std::size_t Runtime::RunBackgroundWork() {
    return FinishBackgroundWork(&BackgroundWork::run);
}

std::size_t Runtime::DiscardBackgroundWork() {
    return FinishBackgroundWork(&BackgroundWork::discard);
}

}  // namespace sim

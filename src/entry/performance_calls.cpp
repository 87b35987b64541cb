#include "entry/performance_calls.h"

#include <memory>

#include "cmdlist/bundle_entry.h"
#include "cmdlist/performance_commands.h"
#include "entry/device/entry.h"
#include "entry/slots.h"
#include "queue/entry.h"

namespace BRIVO {

namespace {

using siblings::PerformanceCommand;
using siblings::PerformanceParameter;
using siblings::PerformanceQueryHandle;

template <class Request>
Request& Check(const Device& device, Request* request, SourcePlace place = SourcePlace::Here()) {
    device.performance.RequireEnabled();
    return *Require(request, place);
}

void Enable(Device& device, const u64* toolContext) {
    if (!device.performance.IsOpened()) throw Exception(E_ACCESSDENIED);
    device.performance.Enable(*Require(toolContext));
}

void CreateQueries(Device& device, siblings::PerformanceQueryRequest* request) {
    if (Check(device, request).kind != 0) throw Exception(E_INVALIDARG);
    auto handle = std::make_unique<PerformanceQueryHandle>();
    CreateThroughRecord<PerformanceCounterBuffer>(handle.get(), device, *request);
    request->queries = handle.release();
}

void DestroyQueries(Device& device, HandleRecord* handle, u64 flags) {
    const std::unique_ptr<PerformanceQueryHandle> owner(
        static_cast<PerformanceQueryHandle*>(&Check(device, handle)));
    const auto release = device.performance.Module().ReleaseQueries;
    const auto& queries = ObjectFromHandle<PerformanceCounterBuffer>(handle);
    if (release != nullptr && queries.isRegistered) release(queries.Memory().registration, handle, flags);
    DestroyThroughRecord<PerformanceCounterBuffer>(handle);
}

HRESULT ReadQueries(Device& device, const HandleRecord* handle,
                    const siblings::PerformanceReadRequest* request) {
    const auto [ignored, size, alsoIgnored, stride] = Check(device, request);
    const auto& queries = ObjectFromHandle<PerformanceCounterBuffer>(handle);
    if (stride == 0 || size / stride != queries.count) throw Exception(E_INVALIDARG);
    const PerformanceCommand command{.context = device.performance.Context(),
                                     .kind = PerformanceCommand::Query,
                                     .query = {.memory = queries.Memory(), .index = size % stride}};
    const auto read = device.performance.Module().ReadQueries;
    return read == nullptr ? E_FAIL : static_cast<HRESULT>(read(&command));
}

void CheckNothing(Device& device, u64, u64 argument) {
    device.performance.RequireEnabled();
    if (argument == 0) throw Exception(E_INVALIDARG);
}

void CreateHandle(Device& device, siblings::PerformanceHandleRequest* request) {
    if (Check(device, request).kind != 0) throw Exception(E_INVALIDARG);
    request->handle = device.performance.CreateHandle();
}

HRESULT DestroyHandle(Device& device, const u64* handle) {
    return device.performance.DestroyHandle(Check(device, handle));
}

void SetValue(Device& device, const siblings::PerformanceValueRequest* request) {
    const auto& [kind, value] = Check(device, request);
    device.performance.SetCallback(kind, value);
}

void GetParameter(Device& device, u32 index, PerformanceParameter* parameter) {
    constexpr PerformanceParameter Parameters[] = {{0, 256}, {0, 1}, {0, 0}, {0, 2}, {3, 1},
                                                   {3, 0},   {3, 1}, {3, 1}, {3, 1}};
    Check(device, parameter);
    if (index >= std::size(Parameters)) throw Exception(E_INVALIDARG);
    *parameter = Parameters[index];
}

HRESULT SetCommandQueuePerformanceContext(const HandleRecord* handle, const u64* value) {
    return Guard([&] {
        CommandQueue& queue = ObjectFromHandle<CommandQueue>(handle);
        queue.performanceContext = Check(queue.device, value);
    });
}

template <auto Work>
constexpr auto DeviceEntry = OwnEntry<OnFailure::Return, Work>;

// The bundle keeps a copy of the record that the argument at `Place` points to.
constexpr auto One = [](const auto&...) -> std::size_t { return 1; };
template <auto Work, std::size_t Place>
constexpr auto KeptEntry = ReplayedEntry<Work, ArrayArgument<Place, One>>;

const EntryPoint DeviceCalls[] = {
    DeviceEntry<Enable>,        DeviceEntry<CreateQueries>, DeviceEntry<DestroyQueries>,
    DeviceEntry<ReadQueries>,   DeviceEntry<CheckNothing>,  DeviceEntry<CreateHandle>,
    DeviceEntry<DestroyHandle>, DeviceEntry<SetValue>,      DeviceEntry<GetParameter>,
};

const EntryPoint ListCalls[] = {
    RecordingEntry<BeginIhvQuery>,        RecordingEntry<EndIhvQuery>,
    RecordingEntry<SetIhvMarker>,          // pfnSetIhvMarker
    RecordingEntry<SetIhvOverrideData>,    // pfnSetIhvOverrideData
    RecordingEntry<CopyIhvQueryHeapData>,  // pfnCopyIhvQueryHeapData
};

const EntryPoint BundleCalls[] = {
    KeptEntry<BeginIhvQuery, 1>,        KeptEntry<EndIhvQuery, 1>,
    KeptEntry<SetIhvMarker, 0>,          // pfnBundleSetIhvMarker
    KeptEntry<SetIhvOverrideData, 0>,    // pfnBundleSetIhvOverrideData
    KeptEntry<CopyIhvQueryHeapData, 0>,  // pfnBundleCopyIhvQueryHeapData
};

// The setter has two slots, because tools differ in which one they use.
const EntryPoint QueueCalls[] = {
    SetCommandQueuePerformanceContext, nullptr, nullptr, nullptr, nullptr, SetCommandQueuePerformanceContext,
};

}  // namespace

const PerformanceCalls PerformanceToolCalls = {DeviceCalls, ListCalls, BundleCalls, QueueCalls};

}  // namespace BRIVO

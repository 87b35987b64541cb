#pragma once

#include "siblings/performance.h"
#include "sim/function_table.h"

// The entries that the driver offers a performance tool, as the tool knows them. As in sim/slots.h, a
// signature leaves out the first argument, a handle.

namespace tool {

using Handle = BRIVO::HandleRecord*;

template <class Signature>
struct DeviceSlot {
    u32 number;
};
template <class Signature>
struct ListSlot {  // of bundles too
    u32 number;
};
template <class Signature>
struct QueueSlot {
    u32 number;
};

// clang-format off
inline constexpr DeviceSlot<HRESULT(const u64* toolContext)> Enable{0};
inline constexpr DeviceSlot<HRESULT(siblings::PerformanceQueryRequest*)> CreateQueries{1};
inline constexpr DeviceSlot<HRESULT(Handle queries, u64 flags)> DestroyQueries{2};
inline constexpr DeviceSlot<HRESULT(Handle queries, const siblings::PerformanceReadRequest*)> ReadQueries{3};
inline constexpr DeviceSlot<HRESULT(u64, u64)> CheckNothing{4};
inline constexpr DeviceSlot<HRESULT(siblings::PerformanceHandleRequest*)> CreateHandle{5};
inline constexpr DeviceSlot<HRESULT(const u64* handle)> DestroyHandle{6};
inline constexpr DeviceSlot<HRESULT(const siblings::PerformanceValueRequest*)> SetValue{7};
inline constexpr DeviceSlot<HRESULT(u32 index, siblings::PerformanceParameter*)> GetParameter{8};

inline constexpr ListSlot<void(Handle queries, const u32* index)> BeginIhvQuery{0};
inline constexpr ListSlot<void(Handle queries, const u32* index)> EndIhvQuery{1};
inline constexpr ListSlot<void(const siblings::PerformanceMarker*)> SetIhvMarker{2};
inline constexpr ListSlot<void(const siblings::PerformanceOverride*)> SetIhvOverrideData{3};
inline constexpr ListSlot<void(const siblings::PerformanceCopy*)> CopyIhvQueryHeapData{4};

inline constexpr QueueSlot<HRESULT(const u64* handle)> SetCommandQueuePerformanceContext{5};
// clang-format on

// Calls an entry of one of the offered tables.
template <template <class> class Slot, class Result, class... Parameters>
Result Call(const void* table, Slot<Result(Parameters...)> slot, Handle handle,
            std::type_identity_t<Parameters>... arguments) {
    using Function = Result(Handle, Parameters...);
    const sim::DriverEntry<Function> entry{
        reinterpret_cast<Function*>(static_cast<void* const*>(table)[slot.number])};
    return entry(handle, arguments...);
}

}  // namespace tool

#pragma once

#include "base/entry_argument.h"
#include "core/video_forwarding.h"

namespace BRIVO {

// What an entry of the device-core table does with a failure.
enum class OnFailure {
    Return,           // the entry returns it
    ReturnAndReport,  // the entry reports it (see ReportDeviceError) and returns it
    Report,           // the entry reports it, and returns 0 or nothing
    Drop,             // it is ignored
};

// Reports a failure to the post-processing pass that made the call. If there is none, reports it to the
// runtime, but only if there is a device.
[[gnu::cold]] void ReportDeviceError(const HandleRecord* device, HRESULT result) noexcept;

// Calls `work` with the device. If the policy returns failures and `work` returns nothing, success is S_OK.
template <OnFailure Policy, class Result, class Work>
[[gnu::always_inline]] inline auto OnDevice(HandleRecord* handle, const Work& work) noexcept {
    constexpr bool ReturnsFailures = Policy == OnFailure::Return || Policy == OnFailure::ReturnAndReport;
    static_assert(!ReturnsFailures || std::is_void_v<Result> || std::is_same_v<Result, HRESULT>);
    using Returned = std::conditional_t<ReturnsFailures, HRESULT, Result>;
    try {
        Device& device = ObjectFromHandle<Device>(handle);
        if constexpr (std::is_same_v<Returned, Result>) return work(device);
        work(device);
        return Returned();
    } catch (...) {
        const HRESULT result = ResultOfCurrentException();
        if constexpr (Policy == OnFailure::Report || Policy == OnFailure::ReturnAndReport)
            ReportDeviceError(handle, result);
        if constexpr (ReturnsFailures) return result;
        return Returned();
    }
}

template <class Function>
struct DeviceCall;

template <class Result, class... Parameters>
struct DeviceCall<Result (*)(Device&, Parameters...)> {
    template <OnFailure Policy, auto Work>
    static auto Run(HandleRecord* handle, typename EntryArgument<Parameters>::Passed... arguments) noexcept {
        return OnDevice<Policy, Result>(handle, [&](Device& device) {
            return Work(device, EntryArgument<Parameters>::Resolve(arguments)...);
        });
    }

    template <OnFailure Policy, auto Work, int Slot>
    static auto RunIn(HandleRecord* handle,
                      typename EntryArgument<Parameters>::Passed... arguments) noexcept {
        return OnDevice<Policy, Result>(handle, [&](Device& device) {
            if constexpr (std::is_void_v<Result>) {
                Work(device, EntryArgument<Parameters>::Resolve(arguments)...);
                VideoSlot(device, Slot).Tell<Result>(arguments...);
            } else {
                const Result result = Work(device, EntryArgument<Parameters>::Resolve(arguments)...);
                VideoSlot(device, Slot).Tell<Result>(arguments...);
                return result;
            }
        });
    }
};

template <class Result, class... Parameters>
struct DeviceCall<Result (*)(Device&, VideoSlot, Parameters...)> {
    template <OnFailure Policy, auto Work, int Slot>
    static auto RunIn(HandleRecord* handle,
                      typename EntryArgument<Parameters>::Passed... arguments) noexcept {
        return OnDevice<Policy, Result>(handle, [&](Device& device) {
            return Work(device, VideoSlot(device, Slot), EntryArgument<Parameters>::Resolve(arguments)...);
        });
    }
};

// An entry of the device-core table, made from the function that does its work. It finds the objects behind
// the handles, catches exceptions, and passes the call on to the video module's entry for the same slot. A
// function that takes a VideoSlot calls that entry itself. The slot's number comes from the row.
template <OnFailure Policy, auto Work>
struct EntryOfRow {
    template <int Slot>
    static constexpr auto In = &DeviceCall<decltype(Work)>::template RunIn<Policy, Work, Slot>;
};
template <OnFailure Policy, auto Work>
inline constexpr EntryOfRow<Policy, Work> Entry;

// Like `Entry`, for calls that are not passed on to the video module.
template <OnFailure Policy, auto Work>
inline constexpr auto OwnEntry = &DeviceCall<decltype(Work)>::template Run<Policy, Work>;

// Work that many slots share

template <class Object>
void Destroy(Device&, HandleRecord* handle) {
    DestroyThroughRecord<Object>(handle);
}

// For calls that only the video module handles.
template <class Result, class... Arguments>
Result OnlyForVideo(Device&, VideoSlot video, Arguments... arguments) {
    video.Ask<Result>(arguments...);
    return Result();
}

// The size of a handle's private memory: the driver's part, followed by the video module's. OwnPrivateSize
// returns only the driver's.
inline std::size_t OwnPrivateSize(Device&, const void*) {
    return sizeof(HandleRecord);
}
template <std::size_t OwnSize>
std::size_t PrivateSizeWith(Device&, VideoSlot video, const void* arguments) {
    return OwnSize + video.Ask<std::size_t>(arguments);
}
inline constexpr auto PrivateSize = PrivateSizeWith<sizeof(HandleRecord)>;
inline std::size_t PrivateSizeByArguments(Device& device, VideoSlot video, const void* arguments) {
    return PrivateSize(device, video, Require(arguments));
}

}  // namespace BRIVO

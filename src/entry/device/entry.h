#pragma once

#include "base/handle.h"
#include "core/video_forwarding.h"

namespace BRIVO {

// What an entry of the device-core table does with a failure.
enum class OnFailure {
    Return,           // the entry returns it
    ReturnAndReport,  // the entry returns it, and it goes to the runtime's error callback
    Report,           // it goes to the runtime's error callback, the entry returns 0 or nothing
    Drop,             // nobody hears of it
};

// Tells the runtime of a failure; silent when there is no device to tell of.
[[gnu::cold]] void ReportDeviceError(const HandleRecord* device, HRESULT result) noexcept;

// Stands for the own work of entries that are the video module's alone: what it throws is their failure.
template <class Result, class... Arguments>
Result OnlyForVideo(Device&, Arguments...) {
    return Result();
}

template <class Function>
struct DeviceCall;

// An entry of the device-core table, made from the function that does its own work: finds the device, guards
// the border, then passes the call on to the video module's entry of the same slot. The work is
// `Result Work(Device&, arguments...)`; where failures are returned it may return nothing, and the entry
// S_OK.
template <int VideoSlot, OnFailure Policy, auto Work>
inline constexpr auto Entry = &DeviceCall<decltype(Work)>::template Run<VideoSlot, Policy, Work>;

template <class Result, class... Arguments>
struct DeviceCall<Result (*)(Device&, Arguments...)> {
    template <OnFailure Policy>
    static constexpr bool ReturnsFailures =
        Policy == OnFailure::Return || Policy == OnFailure::ReturnAndReport;
    template <OnFailure Policy>
    using Returned = std::conditional_t<ReturnsFailures<Policy>, HRESULT, Result>;

    template <int VideoSlot, OnFailure Policy, auto Work>
    static Returned<Policy> Run(HandleRecord* handle, Arguments... arguments) noexcept {
        static_assert(!ReturnsFailures<Policy> || std::is_void_v<Result> || std::is_same_v<Result, HRESULT>);
        try {
            Device& device = ObjectFromHandle<Device>(handle);
            if constexpr (Work == &OnlyForVideo<Result, Arguments...>) {
                ForwardToVideo<Returned<Policy>>(device, VideoSlot, handle, arguments...);
                return Returned<Policy>();
            } else if constexpr (std::is_void_v<Result>) {
                Work(device, arguments...);
                TellVideo<Returned<Policy>>(device, VideoSlot, handle, arguments...);
                return Returned<Policy>();
            } else {
                const Result result = Work(device, arguments...);
                TellVideo<Returned<Policy>>(device, VideoSlot, handle, arguments...);
                return result;
            }
        } catch (...) {
            const HRESULT result = ResultOfCurrentException();
            if constexpr (Policy == OnFailure::Report || Policy == OnFailure::ReturnAndReport)
                ReportDeviceError(handle, result);
            if constexpr (ReturnsFailures<Policy>) return result;
            return Returned<Policy>();
        }
    }
};

// Private sizes: what the driver needs for a handle and, behind it, what the video module asks for.
template <int VideoSlot, std::size_t OwnSize = sizeof(HandleRecord), bool NeedsArguments = false>
std::size_t PrivateSize(HandleRecord* handle, const void* arguments) noexcept {
    std::size_t size = 0;
    const HRESULT result = Guard([&] {
        Device& device = ObjectFromHandle<Device>(handle);
        if constexpr (NeedsArguments) Require(arguments);
        size = OwnSize + ForwardToVideo<std::size_t>(device, VideoSlot, handle, arguments);
    });
    if (Failed(result)) ReportDeviceError(handle, result);
    return size;
}

template <int VideoSlot>
inline constexpr auto PrivateSizeByArguments = PrivateSize<VideoSlot, sizeof(HandleRecord), true>;

inline constexpr auto CalcPrivateSize24 = PrivateSize<NotForVideo>;

}  // namespace BRIVO

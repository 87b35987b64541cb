#pragma once

#include "base/handle.h"
#include "entry/device.h"

namespace BRIVO {

// What an entry of the device-core table does with a failure.
enum class OnFailure {
    Return,  // the entry returns it
    Report,  // it goes to the runtime's error callback, the entry returns 0 or nothing
    Drop,    // nobody hears of it
};

// Tells the runtime of a failure; silent when there is no device to tell of.
[[gnu::cold]] void ReportDeviceError(const HandleRecord* device, HRESULT result) noexcept;

inline constexpr int NotForVideo = -1;

// Calls the video module's entry of the same slot with the same arguments, if it has one.
template <class Result, class... Arguments>
Result ForwardToVideo(Device& device, int slot, HandleRecord* handle, Arguments... arguments) {
    using Entry = Result(HandleRecord*, Arguments...);
    if (auto* entry = reinterpret_cast<Entry*>(device.videoTable[slot])) return entry(handle, arguments...);
    return Result();
}

// Turns a function that does an entry's own work into the entry that the runtime calls: finds the device,
// guards the border, then passes the call on to the video module. The work is `Result Work(Device&,
// arguments...)`; when it returns nothing and failures are returned, the entry returns S_OK.
template <auto Work, OnFailure Policy, int VideoSlot = NotForVideo>
struct DeviceEntry;

template <class Result, class... Arguments, Result (*Work)(Device&, Arguments...), OnFailure Policy,
          int VideoSlot>
struct DeviceEntry<Work, Policy, VideoSlot> {
    static constexpr bool ReturnsFailure = Policy == OnFailure::Return;
    using Returned = std::conditional_t<ReturnsFailure, HRESULT, Result>;
    static_assert(!ReturnsFailure || std::is_void_v<Result> || std::is_same_v<Result, HRESULT>);

    static Returned Call(HandleRecord* handle, Arguments... arguments) noexcept {
        try {
            Device& device = ObjectFromHandle<Device>(handle);
            if constexpr (std::is_void_v<Result>) {
                Work(device, arguments...);
                Forward(device, handle, arguments...);
                return Returned();
            } else {
                const Result result = Work(device, arguments...);
                Forward(device, handle, arguments...);
                return result;
            }
        } catch (...) {
            const HRESULT result = ResultOfCurrentException();
            if constexpr (ReturnsFailure) return result;
            if constexpr (Policy == OnFailure::Report) ReportDeviceError(handle, result);
            return Returned();
        }
    }

  private:
    static void Forward(Device& device, HandleRecord* handle, Arguments... arguments) {
        if constexpr (VideoSlot != NotForVideo)
            ForwardToVideo<Returned>(device, VideoSlot, handle, arguments...);
    }
};

// Private sizes: what the driver needs for a handle and, behind it, what the video module asks for.
template <std::size_t OwnSize, int VideoSlot, class... Arguments>
std::size_t PrivateSize(HandleRecord* handle, Arguments... arguments) noexcept {
    try {
        Device& device = ObjectFromHandle<Device>(handle);
        return OwnSize + ForwardToVideo<std::size_t>(device, VideoSlot, handle, arguments...);
    } catch (...) {
        ReportDeviceError(handle, ResultOfCurrentException());
        return 0;
    }
}

}  // namespace BRIVO

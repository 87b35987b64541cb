#pragma once

#include "core/device.h"
#include "passes/reported_failure.h"

namespace BRIVO {

inline constexpr int NotForVideo = -1;

// Calls the video module's entry of the same slot with the same arguments, if it has one, for its answer.
// The objects of the passes are none of its business.
template <class Result, class... Arguments>
Result ForwardToVideo(Device& device, int slot, HandleRecord* handle, Arguments... arguments) {
    using VideoEntry = Result(HandleRecord*, Arguments...);
    auto* entry =
        slot == NotForVideo ? nullptr : reinterpret_cast<VideoEntry*>(device.videoTable[slot].load());
    if (entry != nullptr && !passes::IsPassCalling()) return entry(handle, arguments...);
    return Result();
}

// The same after work of the driver's own, which stands whatever the module answers or throws.
template <class Result, class... Arguments>
void TellVideo(Device& device, int slot, HandleRecord* handle, Arguments... arguments) noexcept {
    static_cast<void>(
        Guard([&] { static_cast<void>(ForwardToVideo<Result>(device, slot, handle, arguments...)); }));
}

}  // namespace BRIVO

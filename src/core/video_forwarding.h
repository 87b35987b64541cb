#pragma once

#include "core/device.h"

namespace BRIVO {

inline constexpr int NotForVideo = -1;

// Calls the video module's entry of the same slot with the same arguments, if it has one.
template <class Result, class... Arguments>
Result ForwardToVideo(Device& device, int slot, HandleRecord* handle, Arguments... arguments) {
    using VideoEntry = Result(HandleRecord*, Arguments...);
    auto* entry = slot == NotForVideo ? nullptr : reinterpret_cast<VideoEntry*>(device.videoTable[slot]);
    if (entry != nullptr) return entry(handle, arguments...);
    return Result();
}

}  // namespace BRIVO

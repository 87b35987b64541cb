#pragma once

#include "core/device.h"
#include "passes/reported_failure.h"

namespace BRIVO {

// The video module's entry for the slot that the runtime has called. The driver's entries need not call it:
// `Entry` does that after their work. One that calls it itself takes a VideoSlot as its second parameter.
class VideoSlot {
  public:
    VideoSlot(Device& device, int number) : device_(device), number_(number) {}

    // Calls the entry, if there is one, and returns its result. Calls by the post-processing passes are not
    // passed on to the module.
    template <class Result, class... Arguments>
    Result Ask(Arguments... arguments) const {
        using VideoEntry = Result(HandleRecord*, Arguments...);
        auto* entry = reinterpret_cast<VideoEntry*>(device_.videoTable[number_].load());
        if (entry != nullptr && !passes::IsPassCalling()) return entry(device_.handle, arguments...);
        return Result();
    }
    // Calls the entry after the driver's own work, so the module's result and exceptions are ignored.
    template <class Result, class... Arguments>
    void Tell(Arguments... arguments) const noexcept {
        static_cast<void>(Guard([&] { static_cast<void>(Ask<Result>(arguments...)); }));
    }

  private:
    Device& device_;
    const int number_;
};

}  // namespace BRIVO

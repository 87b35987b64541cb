#pragma once

#include "core/device.h"
#include "passes/reported_failure.h"

namespace BRIVO {

// The video module's entry of the slot that the runtime has called. Work that calls it itself takes one
// behind the device.
class VideoSlot {
  public:
    VideoSlot(Device& device, int number) : device_(device), number_(number) {}

    // Calls the entry, if there is one, for its answer. The objects of the passes are none of its business.
    template <class Result, class... Arguments>
    Result Ask(Arguments... arguments) const {
        using VideoEntry = Result(HandleRecord*, Arguments...);
        auto* entry = reinterpret_cast<VideoEntry*>(device_.videoTable[number_].load());
        if (entry != nullptr && !passes::IsPassCalling()) return entry(device_.handle, arguments...);
        return Result();
    }
    // The same after work of the driver's own, which stands whatever the module answers or throws.
    template <class Result, class... Arguments>
    void Tell(Arguments... arguments) const noexcept {
        static_cast<void>(Guard([&] { static_cast<void>(Ask<Result>(arguments...)); }));
    }

  private:
    Device& device_;
    const int number_;
};

}  // namespace BRIVO

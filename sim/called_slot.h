#pragma once

#include <utility>

#include "base/types.h"

namespace sim {

// While an object of this class exists, the runtime is calling this slot of the device-core table on this
// thread. The stand-in video module checks that the driver passes each call on to the same slot.
class CalledSlot {
  public:
    static constexpr u32 None = ~0u;

    explicit CalledSlot(u32 number) : before_(std::exchange(current_, number)) {}
    ~CalledSlot() { current_ = before_; }
    CalledSlot(const CalledSlot&) = delete;
    CalledSlot& operator=(const CalledSlot&) = delete;

    static u32 Current() { return current_; }

  private:
    inline static thread_local u32 current_ = None;
    const u32 before_;
};

}  // namespace sim

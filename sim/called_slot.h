#pragma once

#include <utility>

#include "base/types.h"

namespace sim {

// The slot of the device-core table that the runtime calls on this thread while one lives. The stand-in video
// module asks: a call may only arrive at its own slot there.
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

#pragma once

#include "sim/runtime/runtime.h"

namespace sim {

// Memory of the application that both the processor and the GPU can access, allocated without the driver.
class Buffer {
  public:
    Buffer(Runtime& runtime, u64 size);
    ~Buffer();
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;

    u64 Address() const { return address_; }  // for the GPU
    template <class T>
    T& At(u64 offset = 0) const {
        return *reinterpret_cast<T*>(memory_ + offset);
    }

  private:
    Runtime& runtime_;
    u32 allocation_;
    u64 address_;
    u8* memory_;
};

}  // namespace sim

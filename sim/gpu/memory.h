#pragma once

#include <stdexcept>

#include "base/bytes.h"

namespace sim {

// What the GPU cannot do: an unknown command, an access outside live memory.
struct GpuFault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

std::string Hex(u64 value);

// Memory as the GPU sees it.
class GpuMemory {
  public:
    struct Run {
        u8* memory;  // null: taken addresses with nothing behind them; reads give 0, writes are lost
        u64 size;    // bytes that lie together from there on
    };
    // Throws GpuFault where the GPU has no access.
    virtual Run Reach(u64 address) = 0;

    void Read(u64 address, void* data, std::size_t size);
    void Write(u64 address, const void* data, std::size_t size);
    template <class T>
    T Load(u64 address) {
        T value;
        Read(address, &value, sizeof value);
        return value;
    }
    template <class T>
    void Store(u64 address, std::type_identity_t<T> value) {
        Write(address, &value, sizeof value);
    }

  protected:
    ~GpuMemory() = default;

  private:
    template <class Copy>
    void ForEachRun(u64 address, std::size_t size, Copy&& copy);
};

}  // namespace sim

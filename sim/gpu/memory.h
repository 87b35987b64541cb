#pragma once

#include <stdexcept>

#include "base/bytes.h"

namespace sim {

// What the GPU cannot do: an unknown command, an access outside live memory.
struct GpuFault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

std::string Hex(u64 value);

// The parts of the GPU that keep copies of memory, by what goes through them.
enum class Cache : u32 {
    State,         // surface states, binding tables, dynamic state, kernel descriptors
    Constants,     // pushed ones, those of a kernel, constant buffers
    VertexFetch,   // vertices and indices
    Instructions,  // kernels
    Textures,      // what shaders only read; sources of copies and resolves
    DataPort,      // what shaders write; all buffers of compiled kernels
    RenderTargets,
    Depth,  // and stencil
};

// Memory as the GPU sees it.
class GpuMemory {
  public:
    struct Run {
        u8* memory;  // null: taken addresses with nothing behind them; reads give 0, writes are lost
        u64 size;    // bytes that lie together from there on
    };
    // Throws GpuFault where the GPU has no access.
    virtual Run Reach(u64 address) = 0;
    // As one of these parts sees it. Who only looks on finds no caches.
    virtual GpuMemory& Through(Cache) { return *this; }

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

    // For accesses in place, to what lies at `Run::memory`; a write brings `data`.
    virtual void NoteRead(u64 /* address */, const u8* /* memory */, u64 /* size */) {}
    virtual void NoteWrite(u64 /* address */, const u8* /* memory */, u64 /* size */,
                           const void* /* data */) {}

  protected:
    ~GpuMemory() = default;

  private:
    template <class Copy>
    void ForEachRun(u64 address, std::size_t size, Copy&& copy);
};

}  // namespace sim

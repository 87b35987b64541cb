#pragma once

#include <stdexcept>

#include "base/bytes.h"

namespace sim {

// Thrown for what the GPU cannot do: an unknown command, an access outside live memory.
struct GpuFault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

std::string Hex(u64 value);

// The GPU's caches, with the accesses that go through each.
enum class Cache : u32 {
    State,         // surface states, binding tables, dynamic state, kernel descriptors
    Constants,     // pushed constants, the constants of dispatches, constant buffers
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
        u8* memory;  // null: reserved addresses without memory; reads return 0, writes are lost
        u64 size;    // contiguous bytes from there on
    };
    // Throws GpuFault if the GPU has no access to the address.
    virtual Run Reach(u64 address) = 0;
    // The memory as seen through one of the caches. GpuCaches has them; any other GpuMemory returns itself.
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

    // Report an access to the model of the caches. Read and Write call these. Callers that access
    // `Run::memory` directly must do so, too. `data` is what is written.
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

#include "sim/gpu/opencl/buffer_accesses.h"

#include <algorithm>

namespace sim::opencl {

// With calloc, the notes for a large buffer take memory only for the pages that are used.
BufferAccesses::BufferAccesses(u64 gpuAddress, HostRange memory)
    : gpuAddress_(gpuAddress),
      memory_(memory),
      notes_(static_cast<u8*>(std::calloc(memory.size / sizeof(u32) + 1, 1))) {
    if (notes_ == nullptr) throw std::bad_alloc();
}

// Adjacent dwords that were accessed in the same way are reported together.
void BufferAccesses::PassOn(GpuMemory& cache) const {
    const u8* const all = notes_.get();
    const u8* const end = all + (memory_.size + 3) / sizeof(u32);
    for (const u8 *first = all, *next; first != end; first = next) {
        next = std::find_if(first, end, [&](u8 note) { return note != *first; });
        if (*first == KernelFault::None) continue;
        const u64 offset = sizeof(u32) * static_cast<u64>(first - all),
                  size = std::min<u64>(sizeof(u32) * static_cast<u64>(next - first), memory_.size - offset);
        const auto* bytes = reinterpret_cast<const u8*>(memory_.start + offset);
        if ((*first & KernelFault::Write) != 0) {
            cache.NoteWrite(gpuAddress_ + offset, bytes, size, bytes);
        } else {
            cache.NoteRead(gpuAddress_ + offset, bytes, size);
        }
    }
}

}  // namespace sim::opencl

#pragma once

#include <mutex>
#include <span>

#include "gpu/pool.h"
#include "shader/last_place.h"

namespace BRIVO {

// GPU memory for compiled programs. They are small, and many are created at once, so they share allocations.
// Unused allocations are kept for later programs.
class ProgramMemory {
  public:
    ProgramMemory(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage = MemoryUsage::Unspecified)
        : pool_(memory, kind, usage) {}

    struct Place {
        u64 gpuAddress = 0;
        u64 size = 0;
        std::shared_ptr<const InternalBuffer> block;  // keeps the memory while the GPU may read it
    };
    // Copies the pieces to GPU memory, each `RoomFor` bytes after the previous one. If `last` is not null, it
    // remembers their place: while that is in use, later calls with the same `last` return it and copy
    // nothing. If all pieces are empty, `place` stays unchanged.
    void Put(std::span<const std::span<const u8>> pieces, Place& place, LastPlace* last = nullptr);
    void Put(std::span<const u8> bytes, Place& place, LastPlace* last = nullptr) {
        Put({&bytes, 1}, place, last);
    }

    static u64 RoomFor(std::span<const u8> piece) {
        constexpr u64 Alignment = 64, Prefetched = 512;  // the GPU reads ahead, beyond the end
        return piece.empty() ? 0 : base::AlignUp(piece.size() + Prefetched, Alignment);
    }

    // Addresses of places count from the base of this window.
    ddi::AddressWindow Window() const { return pool_.Window(); }
    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    struct Block;

    GpuPool pool_;
    std::mutex mutex_;  // guards newest_, how much of a block is used, and every LastPlace
    std::shared_ptr<Block> newest_;
};

// The places of a program's kernels and of its read-only data.
struct ProgramPlaces {
    ProgramMemory::Place code;
    ProgramMemory::Place data;
};

}  // namespace BRIVO

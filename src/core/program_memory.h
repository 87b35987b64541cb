#pragma once

#include <mutex>
#include <span>

#include "gpu/pool.h"
#include "shader/last_place.h"

namespace BRIVO {

// GPU memory for what pipeline states have compiled. That is little for each, and many are made at once: they
// share allocations. One that nobody uses any more is kept for the next.
class ProgramMemory {
  public:
    ProgramMemory(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage = MemoryUsage::Unspecified)
        : pool_(memory, kind, usage) {}

    struct Place {
        u64 gpuAddress = 0;
        u64 size = 0;
        std::shared_ptr<const InternalBuffer> block;  // for as long as the GPU reads there
    };
    // Each piece lies `RoomFor` bytes behind the one before. With `last` they are not put anywhere a second
    // time while their first place is in use. No bytes get no place.
    void Put(std::span<const std::span<const u8>> pieces, Place& place, LastPlace* last = nullptr);
    void Put(std::span<const u8> bytes, Place& place, LastPlace* last = nullptr) {
        Put({&bytes, 1}, place, last);
    }

    static u64 RoomFor(std::span<const u8> piece) {
        constexpr u64 Alignment = 64, Prefetched = 512;  // the GPU reads on behind the end
        return piece.empty() ? 0 : base::AlignUp(piece.size() + Prefetched, Alignment);
    }

    // Places are addressed from its base.
    ddi::AddressWindow Window() const { return pool_.Window(); }
    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    struct Block;

    GpuPool pool_;
    std::mutex mutex_;  // guards newest_, how much of a block is used, and every LastPlace
    std::shared_ptr<Block> newest_;
};

// Where one program lies: its kernels, and what it has brought along to read.
struct ProgramPlaces {
    ProgramMemory::Place code;
    ProgramMemory::Place data;
};

}  // namespace BRIVO

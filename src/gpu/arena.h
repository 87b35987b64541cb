#pragma once

#include <bit>

#include "gpu/chunk_chain.h"

namespace BRIVO {

struct ArenaPolicy {
    ChunkGrowth growth;
    u32 header = 0;  // zeroed bytes at the start of each chunk, for the arena's owner
};
inline constexpr ArenaPolicy DoublingArena{{.factor = 2, .min = 4096, .max = 0x20000}};
inline constexpr ArenaPolicy CommandSlotArena{{.factor = 2, .min = 8192, .max = 0x20000}};
inline constexpr ArenaPolicy SteadyArena{{.factor = 1, .min = 4096}};
inline constexpr ArenaPolicy RecordArena{{.factor = 1, .min = 2048}};
inline constexpr ArenaPolicy BorderColorArena{{.factor = 2, .min = 4096, .max = 0x20000, .limit = 0x800000}};
inline constexpr ArenaPolicy TimestampArena{{.factor = 1, .min = 4096}, 16};

// Memory that commands point to: state records, constants, descriptor data. Lives until it is released as a
// whole.
class ChunkArena {
  public:
    explicit ChunkArena(const ArenaPolicy& policy = DoublingArena) : policy_(policy) {}

    void Initialize(GpuPool& pool, ResidencyValue* residency = nullptr);
    void Release() noexcept;

    // `alignment` is a power of two.
    CommandSpace Reserve(u64 size, u32 alignment = 1) {
        u64 offset = (used_ + alignment - 1) & ~u64{alignment - 1};
        if (offset + size > capacity_) [[unlikely]]
            offset = Grow(size, alignment);
        used_ = offset + size;
        return {base_ + offset, gpuBase_ + offset, static_cast<u32>(offset), chain_.Current()};
    }

    // Makes sure that the next `size` bytes lie in one chunk.
    void MakeRoom(u64 size) {
        if (used_ + size > capacity_) Grow(size);
    }
    // Changes to a chunk with room for `size` bytes. Returns their offset in it.
    [[gnu::cold, gnu::noinline]] u64 Grow(u64 size = 0, u32 alignment = 1);
    // The current chunk's header.
    u8* Header() const { return base_; }
    const InternalBuffer& CurrentBlock() { return *chain_[chain_.Current()].block; }

  private:
    u8* base_ = nullptr;
    u64 used_ = 0;
    u64 capacity_ = 0;
    u64 gpuBase_ = 0;
    ArenaPolicy policy_;
    ChunkChain chain_;
};

// Memory for binding tables and surface states. Offsets of both count from the start of their chunk, so each
// new chunk needs a state-base command.
class StateHeap {
  public:
    static constexpr u32 SurfaceStateSize = 64, BindingTableAlignment = 32;

    void Initialize(GpuPool& pool, ResidencyValue* residency = nullptr);
    void Release() noexcept;

    // Makes sure that the next reservations, up to these total sizes, lie in one chunk. Returns true if that
    // is a new chunk. Throws E_OUTOFMEMORY if no chunk is large enough.
    bool MakeRoom(u64 bindingTableBytes, u64 surfaceStateBytes) {
        if (HasRoom(bindingTableBytes, surfaceStateBytes)) [[likely]]
            return false;
        Grow(bindingTableBytes, surfaceStateBytes);
        return true;
    }

    // Whether reservations of these sizes fit into the current chunk. If they do, TakeRoom makes both.
    bool HasRoom(u64 bindingTableBytes, u64 surfaceStateBytes) const {
        return bindingTables_.Fits(bindingTableBytes) && surfaceStates_.Fits(surfaceStateBytes);
    }
    std::pair<CommandSpace, CommandSpace> TakeRoom(u64 bindingTableBytes, u64 surfaceStateBytes) {
        return {Take(bindingTables_, bindingTableBytes), Take(surfaceStates_, surfaceStateBytes)};
    }

    CommandSpace ReserveBindingTable(u32 entries) {
        MakeRoom(u64{entries} * sizeof(u32), 0);
        return Take(bindingTables_, u64{entries} * sizeof(u32));
    }
    // Reserves memory among the surface states, aligned as they are.
    CommandSpace ReserveStateHeapSpace(u64 size) {
        MakeRoom(0, size);
        return Take(surfaceStates_, size);
    }
    // Reserves one surface state.
    CommandSpace Reserve() { return ReserveStateHeapSpace(SurfaceStateSize); }

    u64 BaseAddress() const { return gpuBase_; }
    // Offset of the null surface for 1, 2, 4, 8 or 16 samples, the same in every chunk.
    static u32 NullSurfaceOffset(u32 samples) {
        return static_cast<u32>(std::countr_zero(samples)) * SurfaceStateSize;
    }

  private:
    // One of the two parts of a chunk, in offsets from the chunk's start.
    template <u64 Alignment>
    struct Region {
        u64 used = 0;
        u64 end = 0;

        u64 Next() const { return (used + Alignment - 1) & ~(Alignment - 1); }
        bool Fits(u64 size) const { return Next() + size + Tail <= end; }
    };
    static constexpr u64 Tail = 320;  // stays free at a region's end

    template <u64 Alignment>
    CommandSpace Take(Region<Alignment>& region, u64 size) {
        const u64 offset = region.Next();
        region.used = offset + size;
        return {base_ + offset, gpuBase_ + offset, static_cast<u32>(offset), chain_.Current()};
    }
    [[gnu::cold]] void Grow(u64 bindingTableBytes, u64 surfaceStateBytes);
    void PrepareChunk(const InternalBuffer& block);

    u8* base_ = nullptr;
    u64 gpuBase_ = 0;
    Region<BindingTableAlignment> bindingTables_;
    Region<SurfaceStateSize> surfaceStates_;
    ChunkChain chain_;
};

// One block of a pool, filled from its start.
class PooledLinearBuffer {
  public:
    explicit PooledLinearBuffer(GpuPool& pool, u64 size = 4096) : block_(pool.TakeOwned(size)) {}

    // Throws E_OUTOFMEMORY when the block is full.
    CommandSpace Reserve(u64 size, u32 alignment);
    const InternalBuffer& Block() const { return *block_; }

  private:
    GpuPool::Owned block_;
    u64 used_ = 0;
};

}  // namespace BRIVO

#pragma once

#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

// Where reserved bytes lie: for the CPU, for the GPU, and in what order they were reserved.
struct CommandSpace {
    u8* cpu = nullptr;
    u64 gpuAddress = 0;
    u32 offset = 0;  // in its chunk
    u32 chunk = 0;   // counted from 1 along the chain

    explicit operator bool() const { return cpu != nullptr; }
};

// How large the next chunk is: `factor` times the larger of what is needed and what there was before, where
// the latter counts only between `least` and `most`.
struct ChunkGrowth {
    u32 factor;
    u64 least;
    u64 most = LargestAllocation;
    u64 limit = LargestAllocation;  // no chunk uses more

    // Throws E_OUTOFMEMORY for more than the limit.
    u64 NextSize(u64 needed, u64 before) const;
};

// The memory behind command buffers, heaps and arenas: blocks of a pool, one after the other. Chunks are
// numbered from 1; number 0 stands for the time before the first.
class ChunkChain {
  public:
    struct Chunk {
        const InternalBuffer* block;
        u64 used;  // for the chain's owner
    };

    ChunkChain() = default;
    ~ChunkChain() { Release(); }
    ChunkChain(const ChunkChain&) = delete;
    ChunkChain& operator=(const ChunkChain&) = delete;

    // Every chunk raises `residency`, if there is one.
    void Initialize(GpuPool& pool, ResidencyValue* residency) {
        Release();
        pool_ = &pool;
        residency_ = residency;
        isPrepared_ = false;
    }
    // Makes the first `count` chunks beforehand, as they would grow from a need of `size` bytes.
    void Prepare(u64 size, u32 count, const ChunkGrowth& growth);
    bool IsPrepared() const { return isPrepared_; }
    // Returns the blocks to the pool.
    void Release() noexcept;

    // Makes the next chunk current: one that is there already when it is large enough, else a new one.
    // Throws E_OUTOFMEMORY when no chunk can hold `needed` bytes, and stays where it is.
    const InternalBuffer& Advance(u64 needed, const ChunkGrowth& growth);
    // Makes an earlier chunk current. Those behind it are used again.
    void GoBackTo(u32 number) { current_ = number; }
    // Frees the first chunk; the others move up.
    void FreeFirst();

    u32 Current() const { return current_; }
    u32 Count() const { return static_cast<u32>(chunks_.size()); }
    Chunk& operator[](u32 number) { return chunks_[number - 1]; }

  private:
    GpuPool* pool_ = nullptr;
    ResidencyValue* residency_ = nullptr;
    std::vector<Chunk> chunks_;
    u32 current_ = 0;
    bool isPrepared_ = false;
};

}  // namespace BRIVO

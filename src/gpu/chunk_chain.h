#pragma once

#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

// The location of reserved bytes: for the CPU, for the GPU, and in the chain of chunks.
struct CommandSpace {
    u8* cpu = nullptr;
    u64 gpuAddress = 0;
    u32 offset = 0;  // in its chunk
    u32 chunk = 0;   // its number; the first chunk is 1

    explicit operator bool() const { return cpu != nullptr; }
};

// The next chunk's size is `factor` times the previous one's, clamped to `min` and `max`, but at least
// `factor` times the needed size.
struct ChunkGrowth {
    u32 factor;
    u64 min;
    u64 max = LargestAllocation;
    u64 limit = LargestAllocation;  // the most that a chunk uses, even if the pool returns a larger block

    // Throws E_OUTOFMEMORY if `needed` exceeds `limit`.
    u64 NextSize(u64 needed, u64 before) const;
};

// The memory of command buffers, state heaps and arenas: a list of blocks from a pool. Chunks are numbered
// from 1; number 0 means that no chunk has been used yet.
class ChunkChain {
  public:
    struct Chunk {
        const InternalBuffer* block;
        u64 used;  // in bytes; set and read only by the chain's owner
    };

    ChunkChain() = default;
    ~ChunkChain() { Release(); }
    ChunkChain(const ChunkChain&) = delete;
    ChunkChain& operator=(const ChunkChain&) = delete;

    // Every chunk that becomes current is included in `residency`, unless that is null.
    void Initialize(GpuPool& pool, ResidencyValue* residency) {
        Release();
        pool_ = &pool;
        residency_ = residency;
        isPrepared_ = false;
    }
    // Allocates the first `count` chunks in advance. The first holds `size` bytes, the others grow as usual.
    void Prepare(u64 size, u32 count, const ChunkGrowth& growth);
    bool IsPrepared() const { return isPrepared_; }
    // Returns the blocks to the pool.
    void Release() noexcept;

    // Makes the next chunk current: an existing one if it is large enough, otherwise a new one. If no chunk
    // can hold `needed` bytes, throws E_OUTOFMEMORY and keeps the current one.
    const InternalBuffer& Advance(u64 needed, const ChunkGrowth& growth);
    // Makes an earlier chunk current. Those after it will be reused.
    void GoBackTo(u32 number) { current_ = number; }
    // Frees the first chunk. The numbers of the others decrease by 1.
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

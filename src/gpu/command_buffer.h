#pragma once

#include <cstring>

#include "gpu/chunk_chain.h"

namespace BRIVO {

// A stream of GPU commands. When a chunk is full, the stream jumps to the next. The memory is write-combined:
// it is only ever written.
//
// Commands are built in place: new (buffer) CmdDrawPrimitive{.vertexCount = 3};
class CommandBuffer {
  public:
    // Returns all earlier memory and starts an empty stream with memory from `pool`.
    void Initialize(GpuPool& pool, ResidencyValue* residency = nullptr);
    // Also allocates `count` chunks in advance, the first of at least twice `size`. Nothing uses it yet.
    void InitializeGrowing(GpuPool& pool, u64 size, u32 count);
    void Release() noexcept;
    bool IsEmpty() const { return base_ == nullptr; }
    // Starts an empty stream in the same memory. Frees the first chunk if there are others and they were not
    // allocated in advance. The GPU must be done with the stream.
    void RewindBatchBufferList();

    bool HasRoom(u64 size) const { return used_ + size <= limit_; }
    // Makes sure that there is no jump within the next `size` bytes. Predicated commands need that: a false
    // predicate would also skip the jump.
    void MakeRoom(u64 size) {
        if (!HasRoom(size)) [[unlikely]]
            Grow(size);
    }
    void* Take(u64 size) {
        MakeRoom(size);
        u8* taken = base_ + used_;
        used_ += size;
        return taken;
    }
    CommandSpace Reserve(u64 size) {
        u8* taken = static_cast<u8*>(Take(size));
        const u64 offset = used_ - size;
        return {taken, gpuBase_ + offset, static_cast<u32>(offset), chain_.Current()};
    }
    void Write(const void* commands, u64 size) { std::memcpy(Take(size), commands, size); }
    // If `HasRoom` is true, commands can be written at `Next` first, and counted with `Advance` afterwards.
    u8* Next() const { return base_ + used_; }
    void Advance(u64 size) { used_ += size; }

  private:
    friend class BatchSegment;
    void Enter(u32 chunk);
    [[gnu::cold, gnu::noinline]] void Grow(u64 size);

    u8* base_ = nullptr;
    u64 used_ = 0;
    u64 limit_ = 0;  // short of the chunk's end, so that a jump always fits
    u64 gpuBase_ = 0;
    ChunkChain chain_;
};

// A segment of a command buffer that the GPU can jump to. Settled segments are linked in the order in which
// they are to run.
class BatchSegment {
  public:
    explicit BatchSegment(CommandBuffer& buffer);

    // Ends the segment at the current end of the buffer.
    void Settle();
    // Returns the end that `Settle` has made. It has room for a CmdBatchJump to the next segment.
    void* Link() const;

    u64 GpuAddress() const;
    // Bytes of the segment in its first chunk.
    u32 FirstLength() const;

  private:
    CommandBuffer* buffer_;
    u32 firstChunk_;
    u32 lastChunk_ = 0;
    u64 start_;
    u64 end_ = 0;
};

}  // namespace BRIVO

inline void* operator new(std::size_t size, BRIVO::CommandBuffer& buffer) {
    return buffer.Take(size);
}

#pragma once

#include <cstring>

#include "gpu/chunk_chain.h"

namespace BRIVO {

// A stream of GPU commands. Where one chunk is full, the stream jumps to the next. The memory is
// write-combined: it is only ever written.
//
// Commands are built in place: new (buffer) CmdDrawPrimitive{.vertexCount = 3};
class CommandBuffer {
  public:
    // Gives the memory back and starts an empty stream over `pool`.
    void Initialize(GpuPool& pool, ResidencyValue* residency = nullptr);
    // The same with `count` chunks made beforehand, the first of twice `size`. Nothing uses it yet.
    void InitializeGrowing(GpuPool& pool, u64 size, u32 count);
    void Release() noexcept;
    bool IsEmpty() const { return base_ == nullptr; }
    // Starts again in the memory that there is, but for a first chunk that the stream has outgrown and that
    // was not made beforehand. The GPU must be done with it.
    void RewindBatchBufferList();

    bool HasRoom(u64 size) const { return used_ + size <= limit_; }
    // The next `size` bytes come without a jump between them. Commands under a predicate need that: a false
    // one would turn the jump off too.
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
    // Where `HasRoom` says so, commands can be written first and counted afterwards.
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

// One run of a command buffer, which the GPU can be sent to. Settled runs are linked in the order in which
// they are to be carried out.
class BatchSegment {
  public:
    explicit BatchSegment(CommandBuffer& buffer);

    // Ends the run here.
    void Settle();
    // Where the settled run ends. There is room for a CmdBatchJump to what comes next.
    void* Link() const;

    u64 GpuAddress() const;
    // Bytes of the run in its first chunk.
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

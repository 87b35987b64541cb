#include "gpu/command_buffer.h"

#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

constexpr ChunkGrowth Growth{.factor = 2, .min = 0x2000, .max = 0x20000};
// Stays free at a chunk's end. The jump to the next chunk is written there without a test for room.
constexpr u64 Tail = 4096 + 2 * sizeof(CmdBatchJump);

}  // namespace

void CommandBuffer::Initialize(GpuPool& pool, ResidencyValue* residency) {
    Release();
    chain_.Initialize(pool, residency);
}

void CommandBuffer::InitializeGrowing(GpuPool& pool, u64 size, u32 count) {
    Initialize(pool);
    chain_.Prepare(size, count, Growth);
    RewindBatchBufferList();
}

void CommandBuffer::Release() noexcept {
    chain_.Release();
    Enter(0);
}

void CommandBuffer::RewindBatchBufferList() {
    if (chain_.Count() > 1 && !chain_.IsPrepared()) chain_.FreeFirst();
    Enter(std::min(chain_.Count(), 1u));
}

void CommandBuffer::Enter(u32 number) {
    chain_.GoBackTo(number);
    used_ = 0;
    if (number == 0) {
        base_ = nullptr;
        gpuBase_ = limit_ = 0;
        return;
    }
    const InternalBuffer& block = *chain_[number].block;
    base_ = block.cpuAddress;
    gpuBase_ = block.gpuAddress;
    limit_ = block.size - Tail;
}

void CommandBuffer::Grow(u64 size) {
    const u32 full = chain_.Current();
    const InternalBuffer& next = chain_.Advance(size + Tail, Growth);
    if (full != 0) {
        ::new (base_ + used_) CmdBatchJump{.target = next.gpuAddress};
        chain_[full].used = used_ + sizeof(CmdBatchJump);
    }
    Enter(full + 1);
}

BatchSegment::BatchSegment(CommandBuffer& buffer)
    : buffer_(&buffer), firstChunk_(buffer.chain_.Current()), start_(buffer.used_) {}

void BatchSegment::Settle() {
    buffer_->Take(sizeof(CmdBatchJump));
    if (firstChunk_ == 0) firstChunk_ = 1;
    lastChunk_ = buffer_->chain_.Current();
    end_ = buffer_->used_;
    ::new (Link()) CmdBatchEnd;
}

void* BatchSegment::Link() const {
    assert(lastChunk_ != 0 && "the segment is settled");
    return buffer_->chain_[lastChunk_].block->cpuAddress + end_ - sizeof(CmdBatchJump);
}

u64 BatchSegment::GpuAddress() const {
    return buffer_->chain_[firstChunk_].block->gpuAddress + start_;
}

u32 BatchSegment::FirstLength() const {
    assert(lastChunk_ != 0 && "the segment is settled");
    const u64 end = firstChunk_ == lastChunk_ ? end_ : buffer_->chain_[firstChunk_].used;
    return static_cast<u32>(end - start_);
}

}  // namespace BRIVO

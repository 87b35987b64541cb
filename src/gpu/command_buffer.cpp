#include "gpu/command_buffer.h"

#include "gpu/commands.h"

namespace BRIVO {

namespace {

constexpr ChunkGrowth kGrowth{.factor = 2, .least = 0x2000, .most = 0x20000};
// Stays free at a chunk's end. The jump to the next chunk goes there without a test.
constexpr u64 Tail = 4096 + 2 * sizeof(CmdBatchJump);

}  // namespace

void CommandBuffer::Initialize(GpuPool& pool) {
    Release();
    chain_.Initialize(pool);
}

void CommandBuffer::Release() noexcept {
    chain_.Release();
    Enter(0, 0);
}

void CommandBuffer::Rewind() {
    if (chain_.Count() > 1) chain_.FreeFirst();
    Enter(std::min(chain_.Count(), 1u), 0);
}

void CommandBuffer::Enter(u32 number, u64 used) {
    chain_.GoBackTo(number);
    used_ = used;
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
    const InternalBuffer& next = chain_.Advance(size + Tail, kGrowth);
    if (full != 0) {
        ::new (base_ + used_) CmdBatchJump{.target = next.gpuAddress};
        chain_[full].used = used_ + sizeof(CmdBatchJump);
    }
    Enter(full + 1, 0);
}

BatchSegment::BatchSegment(CommandBuffer& buffer, u32 kind)
    : buffer_(&buffer),
      kind_(kind),
      firstChunk_(buffer.chain_.Current()),
      lastChunk_(firstChunk_),
      start_(buffer.used_),
      end_(start_) {}

void BatchSegment::Settle() {
    buffer_->Take(sizeof(CmdBatchJump));
    if (firstChunk_ == 0) firstChunk_ = 1;
    lastChunk_ = buffer_->chain_.Current();
    end_ = buffer_->used_;
    End();
}

void BatchSegment::Discard() {
    const bool isSettled = end_ != start_ || lastChunk_ != firstChunk_;
    if (isSettled || buffer_->chain_.Current() == 0) return;
    buffer_->Enter(std::max(firstChunk_, 1u), start_);
}

void* BatchSegment::Link() const {
    return buffer_->chain_[lastChunk_].block->cpuAddress + end_ - sizeof(CmdBatchJump);
}

void BatchSegment::End() {
    ::new (Link()) CmdBatchEnd;
}

void BatchSegment::ContinueWith(const BatchSegment& next) {
    ::new (Link()) CmdBatchJump{.target = next.GpuAddress()};
}

u64 BatchSegment::GpuAddress() const {
    return buffer_->chain_[firstChunk_].block->gpuAddress + start_;
}

u32 BatchSegment::FirstLength() const {
    const u64 end = firstChunk_ == lastChunk_ ? end_ : buffer_->chain_[firstChunk_].used;
    return static_cast<u32>(end - start_);
}

void ChainBatchSegments(std::span<BatchSegment* const> segments) {
    for (std::size_t i = 1; i < segments.size(); ++i) {
        BatchSegment& before = *segments[i - 1];
        const BatchSegment& next = *segments[i];
        const bool isSeparate = before.Kind() == BatchSegment::SeparateKind;
        if (isSeparate == (next.Kind() == BatchSegment::SeparateKind)) before.ContinueWith(next);
    }
}

}  // namespace BRIVO

#include "cmdlist/indirect/second_level_batch.h"

#include "base/room.h"
#include "resources/resource.h"

namespace BRIVO {

void SecondLevelBatch::Begin(GpuPool& commands, ResidencyValue& residency) {
    buffer_.Initialize(commands, &residency);
}

void SecondLevelBatch::Close() {
    TerminateSegment();
    for (const Entry& entry : entries_) {
        for (const u64 buffer : entry.endingBuffers) {
            if (buffer != 0 && entry.commands <= limit_) unrolled_.insert(buffer);
        }
    }
}

void SecondLevelBatch::Release() noexcept {
    buffer_.Release();
    entries_.clear();
    transitioned_.clear();
}

bool SecondLevelBatch::PrefersUnrolled(const IndirectCall& call) const {
    return mode_ == Mode::Unrolling || unrolled_.contains(call.arguments.buffer) ||
           unrolled_.contains(call.count.buffer);
}

void SecondLevelBatch::TrackIndirectArgumentBarriers(std::span<const ddi::ResourceBarrier> barriers) {
    for (const ddi::ResourceBarrier& barrier : barriers) {
        if (barrier.type != ddi::BarrierType::Transition) continue;
        const Resource& resource = ObjectFromHandle<Resource>(barrier.resource);
        // IndirectArgument may be one of several read states.
        if (((barrier.stateBefore | barrier.stateAfter) & ddi::ResourceState::IndirectArgument) != 0)
            transitioned_.insert(resource.GpuAddress());
    }
}

CommandBuffer& SecondLevelBatch::UpdateIndirectBatch(const IndirectCall& call) {
    const auto ifTransitioned = [&](u64 buffer) { return transitioned_.contains(buffer) ? buffer : 0; };
    const u64 arguments = ifTransitioned(call.arguments.buffer), count = ifTransitioned(call.count.buffer);
    if (entries_.empty() || arguments != 0 || count != 0) {
        // All that can fail comes before the current batch is ended.
        base::MakeRoomForOne(entries_);
        buffer_.MakeRoom(sizeof(CmdBatchEnd));
        if (!entries_.empty() && mode_ == Mode::Learning && call.signature.isSimple)
            entries_.back() = {{arguments, count}, entries_.back().commands};
        TerminateSegment();
        transitioned_.clear();
        entries_.emplace_back();
        start_ = buffer_.Reserve(0).gpuAddress;
        isCalled_ = false;
    }
    entries_.back().commands += call.maximumCount;
    return buffer_;
}

void SecondLevelBatch::EmitCall(CommandBuffer& caller) {
    new (caller) CmdBatchJump{CmdBatchJump::Call, start_};
    isCalled_ = true;
}

void SecondLevelBatch::TerminateSegment() {
    if (!entries_.empty()) new (buffer_) CmdBatchEnd;
}

}  // namespace BRIVO

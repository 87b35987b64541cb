#include "cmdlist/command_streams.h"

#include "gpu/commands/streamer.h"

namespace BRIVO {

void RecordedBatch::ContinueAt(u64 target) {
    assert(link != nullptr && "an empty batch has no end");
    if (std::exchange(next, target) == target) return;
    if (target == End) {
        ::new (link) CmdBatchEnd;
    } else {
        ::new (link) CmdBatchJump{.target = target};
    }
}

void RecordedBatch::Append(const RecordedBatch& other) {
    if (link == nullptr) {
        *this = other;
    } else {
        ContinueAt(other.address);
        link = other.link;
        next = other.next;
        needsCopyEngine |= other.needsCopyEngine;
    }
}

CommandStreams::CommandStreams()
    : runs_{StartOfRun(0), StartOfRun(1), StartOfRun(2), StartOfRun(3), StartOfRun(4)} {}

void CommandStreams::Initialize(GpuPool& pool, ResidencyValue& residency) {
    assert(selected_ == nullptr && "nothing is being recorded");
    for (CommandBuffer& buffer : buffers_) buffer.Initialize(pool, &residency);
}

void CommandStreams::Release() noexcept {
    for (std::size_t kind = 0; kind < BufferKinds; ++kind) {
        if (buffers_[kind].IsEmpty()) continue;
        buffers_[kind].Release();
        runs_[kind] = StartOfRun(kind);
    }
    selected_ = nullptr;
    batch_ = {};
}

void CommandStreams::Select(BufferKind kind) {
    CommandBuffer& buffer = (*this)[kind];
    if (selected_ == &buffer) return;
    AppendBatchSegment();
    selected_ = &buffer;
}

RecordedBatch CommandStreams::Finish() {
    AppendBatchSegment();
    selected_ = nullptr;
    return batch_;
}

void CommandStreams::AppendBatchSegment() {
    if (selected_ == nullptr) return;
    const std::size_t kind = static_cast<std::size_t>(selected_ - buffers_.data());
    BatchSegment& run = runs_[kind];
    run.Settle();
    batch_.Append({run.GpuAddress(), run.FirstLength(), static_cast<BufferKind>(kind),
                   IsSelected(BufferKind::Copy), run.Link()});
    run = StartOfRun(kind);
}

}  // namespace BRIVO

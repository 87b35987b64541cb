#include "cmdlist/command_streams.h"

#include "gpu/commands.h"

namespace BRIVO {

void RecordedBatch::End() const {
    ::new (link) CmdBatchEnd;
}

void RecordedBatch::ContinueWith(const RecordedBatch& next) const {
    ::new (link) CmdBatchJump{.target = next.address};
}

CommandStreams::CommandStreams() : runs_{StartOfRun(0), StartOfRun(1), StartOfRun(2), StartOfRun(3)} {}

void CommandStreams::Initialize(GpuPool& pool) {
    Release();
    for (CommandBuffer& buffer : buffers_) buffer.Initialize(pool);
}

void CommandStreams::Release() noexcept {
    for (CommandBuffer& buffer : buffers_) buffer.Release();
    for (std::size_t kind = 0; kind < BufferKinds; ++kind) runs_[kind] = StartOfRun(kind);
    selected_ = nullptr;
    batch_ = {};
}

void CommandStreams::Select(BufferKind kind) {
    CommandBuffer& buffer = (*this)[kind];
    if (selected_ == &buffer) return;
    EndRun();
    selected_ = &buffer;
}

RecordedBatch CommandStreams::Finish() {
    EndRun();
    selected_ = nullptr;
    return batch_;
}

void CommandStreams::EndRun() {
    if (selected_ == nullptr) return;
    const std::size_t kind = static_cast<std::size_t>(selected_ - buffers_.data());
    BatchSegment& run = runs_[kind];
    run.Settle();
    const RecordedBatch ended{run.GpuAddress(), run.FirstLength(), static_cast<BufferKind>(kind), run.Link()};
    if (!batch_) {
        batch_ = ended;
    } else {
        batch_.ContinueWith(ended);
        batch_.link = ended.link;
    }
    run = StartOfRun(kind);
}

}  // namespace BRIVO

#include "queue/internal_batch.h"

namespace BRIVO {

InternalBatch::InternalBatch(const Device& device)
    : pool_(device.memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer), fence_(device) {
    commands_.Initialize(pool_);
}

CommandBuffer& InternalBatch::BeginInternalBatch() {
    if (fence_.HasReached(lastValue_)) commands_.Rewind();
    open_.emplace(commands_);
    return commands_;
}

void InternalBatch::SubmitInternalBatch(EngineContext& context, const SubmitPrivateData& privateData) {
    if (!open_) return;
    BatchSegment batch = *std::exchange(open_, std::nullopt);
    batch.Settle();
    context.WaitQueueFenceOnGpu(fence_.Handle(), lastValue_);
    context.SubmitBatch(batch.GpuAddress(), batch.FirstLength(), privateData);
    context.SignalQueueFenceOnGpu(fence_.Handle(), ++lastValue_);
}

}  // namespace BRIVO

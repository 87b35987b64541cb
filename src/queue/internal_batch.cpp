#include "queue/internal_batch.h"

namespace BRIVO {

InternalBatch::InternalBatch(const Device& device)
    : pool_(device.memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer),
      records_{{{device, pool_}, {device, pool_}, {device, pool_}}} {}

CommandBuffer& InternalBatch::BeginInternalBatch() {
    const std::size_t next = (current_ + 1) % records_.size();
    if (!Current().IsIdle() && records_[next].IsIdle()) current_ = next;
    InternalBatchRecord& record = records_[current_];
    if (record.IsIdle()) record.commands.RewindBatchBufferList();
    open_.emplace(record.commands);
    return record.commands;
}

void InternalBatch::SubmitInternalBatch(EngineContext& context, const SubmitPrivateData& privateData) {
    if (!open_) return;
    InternalBatchRecord& record = records_[current_];
    BatchSegment batch = *std::exchange(open_, std::nullopt);
    batch.Settle();
    context.WaitQueueFenceOnGpu(record.fence.Handle(), record.lastSignalled);
    context.SubmitBatch(batch.GpuAddress(), batch.FirstLength(), privateData);
    context.SignalQueueFenceOnGpu(record.fence.Handle(), ++record.lastValue);
    record.lastSignalled = record.lastValue;
}

}  // namespace BRIVO

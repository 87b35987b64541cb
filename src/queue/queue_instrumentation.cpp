#include "queue/queue_instrumentation.h"

#include <atomic>
#include <vector>

#include "cmdlist/entry.h"
#include "core/adapter.h"

namespace BRIVO {

namespace {

std::atomic<u64> lastQueue;

}  // namespace

QueueInstrumentation::QueueInstrumentation(const Device& device, const EngineContext& context)
    : device_(device), context_(context), queue_(++lastQueue) {
    if (!device.adapter.instrumentation.IsAttached()) return;
    fence_.emplace(device);
    device.adapter.instrumentation.AddQueue(queue_, *fence_);
}

QueueInstrumentation::~QueueInstrumentation() {
    if (fence_) device_.adapter.instrumentation.RemoveQueue(queue_);
}

void QueueInstrumentation::Announce(std::span<const HandleRecord* const> lists) const {
    const auto notify = device_.adapter.instrumentation.Tool().NotifySubmit;
    if (notify == nullptr) return;
    std::vector<u64> identifiers;
    for (const HandleRecord* list : lists) identifiers.push_back(ListFromHandle(list).identifier);
    // The cast is safe: the tool uses the device's address only as an identifier.
    notify(const_cast<Device*>(&device_), queue_, identifiers.data(), static_cast<u32>(identifiers.size()),
           queue_, nextValue_);
}

void QueueInstrumentation::NotifyInstrumentationOfSubmit() {
    if (fence_) context_.SignalQueueFenceOnGpu(fence_->Handle(), nextValue_++);
}

}  // namespace BRIVO

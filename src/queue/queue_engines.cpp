#include "queue/queue_engines.h"

namespace BRIVO {

namespace {

constexpr u32 RenderContext = 0, CopyContext = 2;
constexpr u32 EngineMap[BufferKinds] = {
    /* Graphics */ RenderContext,
    /* Compute */ RenderContext,
    /* BuiltIn */ RenderContext,
    /* Copy */ CopyContext,
    /* MachineLearning */ RenderContext,
};

}  // namespace

QueueEngines::QueueEngines(const Device& device, u64 runtimeQueue, u8 queueFlag) : synchronization_(device) {
    contexts_[RenderContext].emplace(device, runtimeQueue, queueFlag);
}

EngineContext& QueueEngines::ContextOf(BufferKind kind) {
    std::optional<EngineContext>& context = contexts_[EngineMap[static_cast<u32>(kind)]];
    if (!context) throw Exception(E_INVALIDARG);
    return *context;
}

EngineContext& QueueEngines::Enter(BufferKind kind) {
    EngineContext& next = ContextOf(kind);
    if (const EngineContext& last = ContextOf(lastKind_); &last != &next) {
        last.SignalQueueFenceOnGpu(synchronization_.Handle(), ++lastValue_);
        next.WaitQueueFenceOnGpu(synchronization_.Handle(), lastValue_);
    }
    lastKind_ = kind;
    return next;
}

}  // namespace BRIVO

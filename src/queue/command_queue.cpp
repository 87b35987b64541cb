#include "queue/command_queue.h"

#include "cmdlist/entry.h"
#include "core/adapter.h"
#include "queue/initial_state.h"

namespace BRIVO {

namespace {

u64 ContextSaveSize(const HardwareSwitches& switches) {
    return switches.systemRoutine ? switches.contextSaveSize : 0;
}

struct LinkedLists {
    RecordedBatch whole;
    const CommandList *first = nullptr, *last = nullptr;  // of those that hold commands
    bool hasMetaCommands = false;
};

// The commands of all lists become one stream. What stands behind a list's last command is written anew each
// time: the list may have run before another one, or alone.
LinkedLists LinkCommandListChains(std::span<const HandleRecord* const> lists) {
    for (const HandleRecord* list : lists) {
        if (ListFromHandle(list).IsOpen()) throw Exception(E_INVALIDARG);
    }
    LinkedLists linked;
    for (const HandleRecord* handle : lists) {
        const CommandList& list = ListFromHandle(handle);
        if (!list.Batch()) continue;
        linked.hasMetaCommands |= list.state.hasMetaCommands;
        linked.whole.Append(list.Batch());
        if (linked.first == nullptr) linked.first = &list;
        linked.last = &list;
    }
    if (linked.first != nullptr) linked.whole.End();
    return linked;
}

}  // namespace

CommandQueue::CommandQueue(Device& owner, u64 runtimeQueue, u32 creationFlags)
    : device(owner),
      contextSavePool_(device.memory, MemoryKind::Buffer, MemoryUsage::ContextSave),
      contextSave_(contextSavePool_.TakeOwned(ContextSaveSize(device.switches))),
      internalBatch_(device),
      context_(device, runtimeQueue, creationFlags & 1),
      instrumentation_(device, context_) {
    if (contextSave_) std::memset(contextSave_->cpuAddress, 0, contextSave_->size);
    ProgramInitialState();
}

void CommandQueue::ProgramInitialState() {
    EmitInitialState(internalBatch_.BeginInternalBatch(), device,
                     contextSave_ ? contextSave_->gpuAddress : 0);
    internalBatch_.SubmitInternalBatch(context_, PrivateDataFor(BufferKind::Graphics));
    internalBatch_.Wait();
}

SubmitPrivateData CommandQueue::PrivateDataFor(BufferKind kind) const {
    SubmitPrivateData data;
    if (kind == BufferKind::Compute && device.switches.computeIsNotInterrupted) data.flags = 0;
    return data;
}

void CommandQueue::Execute(std::span<const HandleRecord* const> lists) {
    if (performanceContext != 0 && !device.performance.CheckSubmission(performanceContext))
        performanceContext = 0;
    instrumentation_.Announce(lists);
    Submit(lists);
    instrumentation_.Finish();
}

void CommandQueue::Submit(std::span<const HandleRecord* const> lists) {
    const auto [whole, first, last, hasMetaCommands] = LinkCommandListChains(lists);
    if (first == nullptr) return;

    SubmitPrivateData privateData = PrivateDataFor(whole.firstKind);
    if (hasMetaCommands) privateData.kind = SubmitPrivateData::WithMetaCommands;
    if (isMarked) privateData.flags |= SubmitPrivateData::OfMarkedQueue;
    markers_.GatherListMarkers(lists, *first, *last, device.adapter.reportsMarkers);
    WaitForMemory();
    context_.SubmitBatch(whole.address, whole.length, privateData, markers_);
}

// What the driver allocated may still be on its way into the GPU's memory.
void CommandQueue::WaitForMemory() const {
    const RuntimeMemory& memory = device.memory;
    const u64 value = memory.LastPagingFenceValue();
    // Others may have the kernel-mode driver raise it right now.
    const u64 reached = __atomic_load_n(memory.PagingFenceValue(), __ATOMIC_ACQUIRE);
    if (value > reached) context_.WaitQueueFenceOnGpu(memory.PagingFence(), value);
}

void ExecuteCommandLists(CommandQueue& queue, u32 count, const HandleRecord* const* lists) {
    if (count != 0) queue.Execute({Require(lists), count});
}

void InvalidateQueueOutputRecord(CommandQueue&, void* record) {
    base::Store<u32>(Require(record), 16, 0xFFFFFFFF);
}

void NoOpCommandQueueCall(CommandQueue&, u64) {}

}  // namespace BRIVO

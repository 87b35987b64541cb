#include "queue/command_queue.h"

#include <algorithm>

#include "cmdlist/entry.h"
#include "core/adapter.h"
#include "queue/initial_state.h"

namespace BRIVO {

namespace {

u64 ContextSaveSize(const HardwareSwitches& switches) {
    return switches.systemRoutine ? switches.contextSaveSize : 0;
}

struct LinkedLists {
    const CommandList* first = nullptr;  // the first list that has commands
    bool hasMetaCommands = false;
    u64 residencyValue = 0;
};

// Links the lists' commands into one stream. Replaces the links of earlier submissions.
LinkedLists LinkCommandListChains(std::span<const HandleRecord* const> lists) {
    LinkedLists linked;
    CommandList* last = nullptr;
    for (const HandleRecord* handle : lists) {
        CommandList& list = ListFromHandle(handle);
        if (!list.Batch()) continue;
        linked.hasMetaCommands |= list.state.hasMetaCommands;
        linked.residencyValue = std::max(linked.residencyValue, list.state.residency.value);
        if (linked.first == nullptr) linked.first = &list;
        if (last != nullptr) last->ContinueAt(list.Batch().address);
        last = &list;
    }
    if (last != nullptr) last->ContinueAt(RecordedBatch::End);
    return linked;
}

void KeepSubmissionNotes(std::span<const HandleRecord* const> lists) {
    for (const HandleRecord* handle : lists) {
        const CommandList& list = ListFromHandle(handle);
        if (!list.Batch()) continue;  // nothing of it runs
        for (const SubmissionNote& note : list.state.submissionNotes)
            note.place->store(note.value, std::memory_order_relaxed);
    }
}

}  // namespace

CommandQueue::CommandQueue(Device& owner, u64 runtimeQueue, u32 creationFlags)
    : device(owner),
      contextSavePool_(device.memory, MemoryKind::Buffer, MemoryUsage::ContextSave),
      contextSave_(contextSavePool_.TakeOwned(ContextSaveSize(device.switches))),
      internalBatch_(device),
      engines_(device, runtimeQueue, creationFlags & 1),
      instrumentation_(device, engines_.ContextOf(BufferKind::Graphics)) {
    if (contextSave_) std::memset(contextSave_->cpuAddress, 0, contextSave_->size);
    ProgramInitialState();
}

void CommandQueue::ProgramInitialState() {
    EmitInitialState(internalBatch_.BeginInternalBatch(), device,
                     contextSave_ ? contextSave_->gpuAddress : 0);
    internalBatch_.SubmitInternalBatch(engines_.Enter(BufferKind::Graphics),
                                       PrivateDataFor(BufferKind::Graphics));
    internalBatch_.Wait();
}

SubmitPrivateData CommandQueue::PrivateDataFor(BufferKind kind) const {
    SubmitPrivateData data;
    if (kind == BufferKind::Compute && device.switches.computeIsNotInterrupted) data.flags = 0;
    return data;
}

void CommandQueue::Execute(std::span<const HandleRecord* const> lists) {
    Check(lists);
    u64 context = performanceContext;
    if (context != 0 && !device.performance.CheckSubmission(context))
        performanceContext.compare_exchange_strong(context, 0);  // the tool may have set another one
    instrumentation_.Announce(lists);
    SubmitInOrder(lists);
    instrumentation_.NotifyInstrumentationOfSubmit();
}

// Throws if any list of the call cannot run, so that none of them does.
void CommandQueue::Check(std::span<const HandleRecord* const> lists) {
    for (const HandleRecord* handle : lists) {
        const CommandList& list = ListFromHandle(handle);
        if (list.IsOpen()) throw Exception(E_INVALIDARG);
        if (list.Batch().needsCopyEngine) engines_.ContextOf(BufferKind::Copy);
    }
}

// A list has only one end to link to the next. One that appears several times in the call is therefore
// submitted alone each time; all others are submitted together with their neighbors.
void CommandQueue::SubmitInOrder(std::span<const HandleRecord* const> lists) {
    if (lists.size() == 1) return ExecuteCommandList(lists);
    sortedLists_.assign(lists.begin(), lists.end());
    std::ranges::sort(sortedLists_);
    const auto isRepeated = [&](const HandleRecord* list) {
        return std::ranges::equal_range(sortedLists_, list).size() > 1;
    };
    while (!lists.empty()) {
        const auto repeated = std::ranges::find_if(lists, isRepeated);
        const std::size_t count =
            std::max<std::size_t>(static_cast<std::size_t>(repeated - lists.begin()), 1);
        ExecuteCommandList(lists.first(count));
        lists = lists.subspan(count);
    }
}

// Submits the first list with commands. The others run after it, through their links.
void CommandQueue::ExecuteCommandList(std::span<const HandleRecord* const> lists) {
    const auto [first, hasMetaCommands, residencyValue] = LinkCommandListChains(lists);
    if (first == nullptr) return;

    const RecordedBatch& batch = first->Batch();
    SubmitPrivateData privateData = PrivateDataFor(batch.firstKind);
    if (hasMetaCommands) privateData.kind = SubmitPrivateData::WithMetaCommands;
    if (isMarked) privateData.flags |= SubmitPrivateData::OfMarkedQueue;
    markers_.GatherListMarkers(lists, *first, device.adapter.reportsMarkers);
    EngineContext& context = engines_.Enter(batch.firstKind);
    WaitForMemory(context, residencyValue);
    context.SubmitBatch(batch.address, batch.length, privateData, markers_);
    if (hasMetaCommands) KeepSubmissionNotes(lists);
}

// Makes the context wait until the memory that the lists use is resident.
void CommandQueue::WaitForMemory(const EngineContext& context, u64 residencyValue) const {
    const RuntimeMemory& memory = device.memory;
    // Atomic: the kernel-mode driver may raise the value at any time, for work of other threads.
    const u64 reached = __atomic_load_n(memory.PagingFenceValue(), __ATOMIC_ACQUIRE);
    if (residencyValue > reached) context.WaitQueueFenceOnGpu(memory.PagingFence(), residencyValue);
}

void ExecuteCommandLists(CommandQueue& queue, u32 count, const HandleRecord* const* lists) {
    if (count != 0) queue.Execute({Require(lists), count});
}

void InvalidateQueueOutputRecord(CommandQueue&, void* record) {
    base::Store<u32>(Require(record), 16, 0xFFFFFFFF);
}

void NoOpCommandQueueCall(CommandQueue&, u64) {}

}  // namespace BRIVO

#include "cmdlist/command_list.h"

#include "cmdlist/draw/stencil_cache_mode.h"
#include "cmdlist/indirect/second_level_batch.h"
#include "cmdlist/protected_session.h"
#include "cmdlist/query/predication.h"
#include "cmdlist/sample_positions.h"
#include "core/adapter.h"
#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

struct AbandonList {
    void operator()(CommandList* list) const { list->Abandon(); }
};
using AbandonGuard = std::unique_ptr<CommandList, AbandonList>;

}  // namespace

void ListMemory::Initialize(CommandAllocator& allocator, ResidencyValue& residency) {
    surfaceStates.Initialize(allocator.surfaceStates, &residency);
    timestamps.Initialize(allocator.timestamps, &residency);
    dynamicState.Initialize(allocator.dynamicState, &residency);
    constants.Initialize(allocator.constants, &residency);
    pushConstants.Initialize(allocator.pushConstants, &residency);
    rootArguments.Initialize(allocator.rootArguments, &residency);
    rootValues.Initialize(allocator.rootValues, &residency);
    generatedCommands.Initialize(allocator.generatedCommands, &residency);
    vertices.Initialize(allocator.vertices, &residency);
}

void ListMemory::Release() noexcept {
    surfaceStates.Release();
    timestamps.Release();
    for (ChunkArena* arena : {&dynamicState, &constants, &pushConstants, &rootArguments, &rootValues,
                              &generatedCommands, &vertices}) {
        arena->Release();
    }
}

CommandList::CommandList(const ListObject& object, CommandAllocator* allocator) : ListObject(object) {
    if (allocator != nullptr) Reset(*allocator);
}

void CommandList::Abandon() noexcept {
    if (!std::exchange(isOpen_, false)) return;
    streams.Release();
    memory.Release();
    if (secondLevelBatch != nullptr) secondLevelBatch->Release();
    allocator_->Detach(*this);
}

void CommandList::Reset(CommandAllocator& allocator) {
    Abandon();
    batch_ = {};
    std::destroy_at(&state);
    ::new (&state) RecordingState;  // leaves the large arrays of draws as they are
    if (allocator_ != &allocator) {
        streams.Initialize(allocator.commands, state.residency);
        memory.Initialize(allocator, state.residency);
        allocator_ = &allocator;
    }
    if (secondLevelBatch != nullptr) secondLevelBatch->Begin(allocator.commands, state.residency);
    allocator.Attach(*this);
    isOpen_ = true;
    AbandonGuard unlessStarted(this);
    EmitPreamble();
    unlessStarted.release();
    hasBeenOpen_ = true;
}

void CommandList::EmitPreamble() {
    state.frameNumber = device.presentCount.load(std::memory_order_relaxed);
    if (engines == ddi::CommandListEngines::Copy) {
        for (const BufferKind kind : {BufferKind::Graphics, BufferKind::BuiltIn, BufferKind::Compute}) {
            EmitPredicationOff(streams[kind]);
        }
    }
    CommandBuffer& buffer = streams[BufferKind::Graphics];
    constexpr u32 ChangedBits = 0x1B00 << 16, ModeBit = 1 << 12;  // the high half says what a write changes
    const u32 mode = device.switches.preambleModeBit ? ChangedBits | ModeBit : ChangedBits;
    new (buffer) CmdRegisterWrite{.offset = Register::PreambleMode, .value = mode};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    BeginStencilCacheMode(*this);
    BeginTimingRecord(*this);
}

// Lets the instrumentation tool read what the list has written.
void CommandList::FlushForInstrumentation() {
    SwitchCommandBuffer(BufferKind::Graphics);
    new (streams[BufferKind::Graphics]) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
}

// Records what is still pending, and returns the GPU to the state that the next list expects.
void CommandList::EmitClosingCommands() {
    if (state.isProtected) SetProtectedSession(*this, 0);
    if (state.isPredicated) EndPredication(*this);
    RestoreSamplePositions(*this);
    if (state.closesThroughGraphics) SwitchCommandBuffer(BufferKind::Graphics);
    // If the application gives up the recording, what it has bound may be destroyed by now. Handing its root
    // tables on to the passes' pipeline states would read that.
    state.draws.rootTables.reset();
    NotifyPendingResources(*this);  // protection and predication are off by now, and cannot affect the passes
    EmitCloseComputeState(*this);
    if (device.adapter.instrumentation.IsAttached()) FlushForInstrumentation();
    EmitPendingTimestamp(*this);
}

void CommandList::Close() {
    const AbandonGuard atTheEnd(this);
    EmitClosingCommands();
    if (secondLevelBatch != nullptr) secondLevelBatch->Close();
    IncludePipelineResidency(*this);
    batch_ = streams.Finish();
}

}  // namespace BRIVO

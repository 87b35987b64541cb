#pragma once

#include "cmdlist/command_allocator.h"
#include "cmdlist/command_streams.h"
#include "cmdlist/descriptor_heaps.h"
#include "cmdlist/dirty_flags.h"
#include "cmdlist/dispatches.h"
#include "cmdlist/list_object.h"
#include "cmdlist/marker_timing.h"
#include "cmdlist/pipeline_binding.h"
#include "cmdlist/root_arguments.h"
#include "gpu/arena.h"

namespace BRIVO {

// What commands of a list point to, each sort in memory of its own.
struct ListMemory {
    StateHeap surfaceStates;
    ChunkArena timestamps{TimestampArena};
    ChunkArena dynamicState{SteadyArena};
    ChunkArena constants;
    ChunkArena pushConstants;
    ChunkArena rootArguments;
    ChunkArena rootValues;
    ChunkArena generatedCommands;
    ChunkArena vertices;

    void Initialize(CommandAllocator& allocator);
    void Release() noexcept;
};

// All that a recording changes, as it is at its start. What belongs to one sort of command is a member with a
// type of its own, beside the functions that use it.
struct RecordingState {
    DirtyFlags dirty;
    const PipelineState* pipeline = nullptr;  // the application's, of either kind
    PipelineSelection selection;
    BoundHeaps heaps{};
    RootArguments rootArguments[2] = {RootArguments(Dirty::GraphicsArguments),  // by PipelineKind
                                      RootArguments(Dirty::ComputeArguments)};
    DispatchState dispatches;
    u64 dispatchCount = 0;  // counted only for the instrumentation tool

    bool hasCustomSamplePositions = false;
    bool isProtected = false;
    bool isPredicated = false;
    bool hasMetaCommands = false;
    u64 performanceMarker = 0;  // goes with the queries of performance tools

    TimingRecord timing;

    RootArguments& ArgumentsOf(PipelineKind kind) { return rootArguments[static_cast<u32>(kind)]; }
};

// A list of commands that the application records and then executes, maybe several times.
class CommandList : public ListObject {
  public:
    // A list that comes with an allocator is open, others are closed.
    explicit CommandList(const ListObject& object, CommandAllocator* allocator = nullptr);

    // Starts a new recording. The list stays closed when that fails.
    void Reset(CommandAllocator& allocator);
    void Close();
    bool IsOpen() const { return isOpen_; }
    bool HasBeenOpen() const { return hasBeenOpen_; }
    // What the last closed recording left.
    const RecordedBatch& Batch() const { return batch_; }

    // Selects the buffer that gets what is recorded next.
    void SwitchCommandBuffer(BufferKind kind) {
        if (streams.Selected() == &streams[kind]) [[likely]]
            return;
        EmitBufferSwitchSync(*this, kind);
        streams.Select(kind);
    }
    // The selected buffer. When there is none yet, it is that of the graphics commands.
    CommandBuffer& GetCurrentCommandBuffer() {
        if (streams.Selected() == nullptr) [[unlikely]]
            SwitchCommandBuffer(BufferKind::Graphics);
        return *streams.Selected();
    }

    CommandStreams streams;
    ListMemory memory;
    RecordingState state;

  private:
    void Clear() noexcept;
    void EmitPreamble();
    void FlushForInstrumentation();

    const CommandAllocator* allocator_ = nullptr;  // the last one; it may be gone when the list is closed
    RecordedBatch batch_;
    bool isOpen_ = false;
    bool hasBeenOpen_ = false;
};

}  // namespace BRIVO

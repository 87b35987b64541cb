#pragma once

#include "cmdlist/command_allocator.h"
#include "cmdlist/command_streams.h"
#include "cmdlist/descriptor_heaps.h"
#include "cmdlist/dirty_flags.h"
#include "cmdlist/dispatches.h"
#include "cmdlist/draw/draw_state.h"
#include "cmdlist/list_object.h"
#include "cmdlist/marker_timing.h"
#include "cmdlist/pending_passes.h"
#include "cmdlist/pipeline_binding.h"
#include "cmdlist/root_arguments.h"
#include "cmdlist/submission_note.h"
#include "gpu/arena.h"

namespace BRIVO {

class SecondLevelBatch;
struct VariantSearch;

// What commands of a list point to, each sort in memory of its own.
struct ListMemory {
    StateHeap surfaceStates;
    ChunkArena timestamps{TimestampArena};
    ChunkArena dynamicState{SteadyArena};
    ChunkArena constants;
    ChunkArena pushConstants;
    ChunkArena rootArguments;
    ChunkArena rootValues;
    ChunkArena generatedCommands{CommandSlotArena};
    ChunkArena vertices;

    void Initialize(CommandAllocator& allocator, ResidencyValue& residency);
    void Release() noexcept;
};

// All that a recording changes, as it is at its start. What belongs to one sort of command is a member with a
// type of its own, beside the functions that use it.
struct RecordingState {
    DirtyFlags dirty;
    const PipelineState* pipeline = nullptr;         // the application's, of either kind
    PipelineSelectRecord computeMode = ComputeMode;  // that of the last compute pipeline state
    PipelineSelection selection;
    BoundHeaps heaps{};
    bool areHeapsSaved = false;  // setting the same ones again writes nothing
    RootArguments rootArguments[2] = {RootArguments(Dirty::GraphicsArguments),  // by PipelineKind
                                      RootArguments(Dirty::ComputeArguments)};
    DispatchState dispatches;
    LoadedKernels metaCommandKernels{8};
    u32 frameNumber = 0;  // the device's count of presents when the recording began
    DrawState draws;
    std::shared_ptr<VariantSearch> variants;  // from the first pipeline state on that can have some
    u64 callCount = 0;                        // of draws and dispatches, only for the instrumentation tool

    ResidencyValue residency;  // the queue waits for it; the list's own memory is counted in as it is taken

    // Raise it with a change of graphics state that is undone for the next list. Close then selects the
    // graphics buffer, in which the undoing may still wait to run.
    bool closesThroughGraphics = false;
    bool hasStageDataOfBuiltIns = false;    // no draw has divided the on-chip memory otherwise since
    bool hasCustomSamplePositions = false;  // in the GPU, from the application or a pipeline state
    bool isProtected = false;
    bool isPredicated = false;
    bool readsPixelCountCopy = false;  // in resolves of pipeline statistics; nothing sets it yet
    bool hasMetaCommands = false;
    std::vector<SubmissionNote> submissionNotes;  // of meta-commands
    u64 performanceMarker = 0;                    // goes with the queries of performance tools

    TimingRecord timing;
    PendingPasses pendingPasses;

    RootArguments& ArgumentsOf(PipelineKind kind) { return rootArguments[static_cast<u32>(kind)]; }
};

// A list of commands that the application records and then executes, maybe several times.
class CommandList : public ListObject {
  public:
    // A list that comes with an allocator is open, others are closed.
    explicit CommandList(const ListObject& object, CommandAllocator* allocator = nullptr);
    ~CommandList() { Abandon(); }

    // Starts a new recording. The list stays closed when that fails.
    void Reset(CommandAllocator& allocator);
    // The list is closed and empty when that fails.
    void Close();
    // Ends an open recording without keeping anything of it, and gives the allocator its memory back.
    void Abandon() noexcept;
    bool IsOpen() const { return isOpen_; }
    bool HasBeenOpen() const { return hasBeenOpen_; }
    // What the last closed recording left.
    const RecordedBatch& Batch() const { return batch_; }
    void ContinueAt(u64 address) { batch_.ContinueAt(address); }

    // Selects the buffer that gets what is recorded next, with the pipeline that its sort of work runs in.
    void SwitchCommandBuffer(BufferKind kind) {
        if (streams.IsSelected(kind)) [[likely]]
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
    // The same for commands that the copy engine does not know.
    CommandBuffer& GetPipelinedCommandBuffer() {
        if (streams.IsSelected(BufferKind::Copy)) SwitchCommandBuffer(BufferKind::Graphics);
        return GetCurrentCommandBuffer();
    }

    CommandStreams streams;
    ListMemory memory;
    RecordingState state;
    // Null unless it is given while the list is closed; nothing sets it yet.
    std::shared_ptr<SecondLevelBatch> secondLevelBatch;

  private:
    void EmitPreamble();
    void EmitClosingCommands();
    void FlushForInstrumentation();

    CommandAllocator* allocator_ = nullptr;  // the last one; it may be gone when the list is closed
    RecordedBatch batch_;
    bool isOpen_ = false;
    bool hasBeenOpen_ = false;
};

}  // namespace BRIVO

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

// The memory that a list needs besides that of its command buffers, with an arena for each purpose.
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

// All state that a recording changes, with the values that it starts with. State of one kind of command has a
// type of its own, declared beside the functions that use it.
struct RecordingState {
    DirtyFlags dirty;
    const PipelineState* pipeline = nullptr;         // the bound one, graphics or compute
    PipelineSelectRecord computeMode = ComputeMode;  // that of the last compute pipeline state
    PipelineSelection selection;
    BoundHeaps heaps{};
    bool areHeapsSaved = false;      // if true, setting the same heaps again writes nothing
    bool isPipelineCompute = false;  // can be read even if `pipeline` is destroyed
    RootArguments rootArguments[2] = {RootArguments(Dirty::GraphicsArguments),  // by PipelineKind
                                      RootArguments(Dirty::ComputeArguments)};
    DispatchState dispatches;
    LoadedKernels metaCommandKernels{8};
    u32 frameNumber = 0;  // the device's count of presents when the recording began
    DrawState draws;
    std::shared_ptr<VariantSearch> variants;  // null until a variant is first looked for
    u64 callCount = 0;                        // of draws and dispatches, only for the instrumentation tool

    // The paging-fence value that the queue waits for before it runs the list.
    ResidencyValue residency;

    // Set this with every change of graphics state that must be undone for the next list. Close writes the
    // commands that undo it to the graphics buffer, and then selects that buffer, so that they run.
    bool closesThroughGraphics = false;
    bool hasStageDataOfBuiltIns = false;    // the on-chip memory is divided as built-in work needs it
    bool hasCustomSamplePositions = false;  // the GPU's positions may differ from the standard ones
    bool isProtected = false;
    bool isPredicated = false;
    bool readsPixelCountCopy = false;  // query resolves use the count at PixelCopyOffset; nothing sets it yet
    bool hasMetaCommands = false;
    std::vector<SubmissionNote> submissionNotes;  // of meta-commands
    u64 performanceMarker = 0;                    // set by a performance tool, and passed on with its queries

    TimingRecord timing;
    PendingPasses pendingPasses;

    RootArguments& ArgumentsOf(PipelineKind kind) { return rootArguments[static_cast<u32>(kind)]; }
};

// A list of commands that the application records and then executes, maybe several times.
class CommandList : public ListObject {
  public:
    // The list starts open if it gets an allocator, and closed without one.
    explicit CommandList(const ListObject& object, CommandAllocator* allocator = nullptr);
    ~CommandList() { Abandon(); }

    // Starts a new recording. If this fails, the list is closed and empty.
    void Reset(CommandAllocator& allocator);
    // Ends the recording. If this fails, the list is closed and empty.
    void Close();
    // Drops an open recording, and returns its memory to the allocator.
    void Abandon() noexcept;
    bool IsOpen() const { return isOpen_; }
    bool HasBeenOpen() const { return hasBeenOpen_; }
    // The commands of the last recording. Empty until it is closed.
    const RecordedBatch& Batch() const { return batch_; }
    void ContinueAt(u64 address) { batch_.ContinueAt(address); }

    // Selects the buffer for the commands that follow, and prepares the GPU for its kind of work.
    void SwitchCommandBuffer(BufferKind kind) {
        if (streams.IsSelected(kind)) [[likely]]
            return;
        EmitBufferSwitchSync(*this, kind);
        streams.Select(kind);
    }
    // The selected buffer. Selects the graphics buffer if none is selected yet.
    CommandBuffer& GetCurrentCommandBuffer() {
        if (streams.Selected() == nullptr) [[unlikely]]
            SwitchCommandBuffer(BufferKind::Graphics);
        return *streams.Selected();
    }
    // The selected buffer, for commands that the copy engine does not know. Selects the graphics buffer
    // instead of the copy engine's.
    CommandBuffer& GetPipelinedCommandBuffer() {
        if (streams.IsSelected(BufferKind::Copy)) SwitchCommandBuffer(BufferKind::Graphics);
        return GetCurrentCommandBuffer();
    }

    CommandStreams streams;
    ListMemory memory;
    RecordingState state;
    // May only be set while the list is closed; nothing sets it yet.
    std::shared_ptr<SecondLevelBatch> secondLevelBatch;

  private:
    void EmitPreamble();
    void EmitClosingCommands();
    void FlushForInstrumentation();

    CommandAllocator* allocator_ = nullptr;  // of the last reset; may be destroyed while the list is closed
    RecordedBatch batch_;
    bool isOpen_ = false;
    bool hasBeenOpen_ = false;
};

}  // namespace BRIVO

#pragma once

#include <atomic>

#include "cmdlist/command_list.h"
#include "queue/internal_batch.h"
#include "queue/queue_engines.h"
#include "queue/queue_instrumentation.h"
#include "queue/tile_update_batch.h"

namespace BRIVO {

// Submits command lists to the GPU. The runtime makes one call at a time.
class CommandQueue {
  public:
    // `runtimeQueue` is the runtime's handle of the queue, or 0 if it gave none.
    CommandQueue(Device& owner, u64 runtimeQueue, u32 creationFlags);
    // Destroys the contexts before the fences and the memory that their work has used.
    ~CommandQueue() { engines_.DestroyContexts(); }

    // Runs closed lists one after the other. A list may appear several times, but none may still be running
    // from an earlier call: its end is written again.
    void Execute(std::span<const HandleRecord* const> lists);

    // Changes page tables between earlier submissions and later ones. Defined in tile_mappings.cpp.
    void ChangeTiles(const siblings::SkmTileRequest& request, BufferKind kind);
    // The kind of work that the last submission began with.
    BufferKind LastKind() const { return engines_.LastKind(); }

    const EngineContext& GraphicsContext() { return engines_.ContextOf(BufferKind::Graphics); }
    // The memory of the queue's own commands.
    const GpuPool& InternalMemory() const { return internalBatch_.Memory(); }

    Device& device;
    // A handle of the performance tool that follows the queue. Atomic: the tool calls on its own threads.
    std::atomic<u64> performanceContext = 0;
    bool isMarked = false;  // by an extension request; the kernel-mode driver is told with every list

  private:
    void ProgramInitialState();
    void Check(std::span<const HandleRecord* const> lists);
    void SubmitInOrder(std::span<const HandleRecord* const> lists);
    void ExecuteCommandList(std::span<const HandleRecord* const> lists);
    SubmitPrivateData PrivateDataFor(BufferKind kind) const;
    void WaitForMemory(const EngineContext& context, u64 residencyValue) const;

    // Where the GPU saves the work that it interrupts. Empty if it needs no memory for that.
    GpuPool contextSavePool_;
    GpuPool::Owned contextSave_;
    InternalBatch internalBatch_;
    QueueEngines engines_;
    TileUpdateBatch tileUpdates_{device};
    MarkerReport markers_;
    QueueInstrumentation instrumentation_;
    std::vector<const HandleRecord*> sortedLists_;  // used within one call; kept to reuse its memory
};

// Entries of the queue's table
void ExecuteCommandLists(CommandQueue& queue, u32 count, const HandleRecord* const* lists);
void InvalidateQueueOutputRecord(CommandQueue& queue, void* record);
void NoOpCommandQueueCall(CommandQueue& queue, u64);

}  // namespace BRIVO

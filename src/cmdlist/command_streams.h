#pragma once

#include <array>

#include "gpu/command_buffer.h"

namespace BRIVO {

// A command list records into several buffers, each for its own kind of work.
enum class BufferKind : u32 {
    Graphics,         // draws and their state
    Compute,          // dispatches
    BuiltIn,          // copies, clears, resolves
    Copy,             // for the copy engine: no entry selects it, as queues have no context for that engine
    MachineLearning,  // the dispatches of meta-commands
};
inline constexpr std::size_t BufferKinds = 5;

// A run of recorded commands, as queues submit it to the GPU.
struct RecordedBatch {
    u64 address = 0;
    u32 length = 0;  // in bytes, up to the end of the first jump or of the room for one
    BufferKind firstKind{};
    bool needsCopyEngine = false;  // for some of the commands
    void* link = nullptr;          // the end of the commands, with room for a CmdBatchJump
    static constexpr u64 End = 0, Nowhere = ~u64{0};
    u64 next = Nowhere;  // the target of the last ContinueAt; Nowhere if there was none

    explicit operator bool() const { return link != nullptr; }
    // Makes the GPU jump to `address` after these commands, or stop if it is `End`. Writes only if something
    // changes, as the GPU may already be running the commands.
    void ContinueAt(u64 address);
    // Appends the commands of another batch.
    void Append(const RecordedBatch& other);
};

// The buffers of a list. The GPU runs their commands in the order in which the buffers were selected.
// Commands written to a buffer that is not selected run when it is next selected, if ever.
class CommandStreams {
  public:
    CommandStreams();

    void Initialize(GpuPool& pool, ResidencyValue& residency);
    // Returns the memory to its pool and drops what was recorded.
    void Release() noexcept;

    CommandBuffer& operator[](BufferKind kind) { return buffers_[static_cast<u32>(kind)]; }
    // Null until one is selected.
    CommandBuffer* Selected() const { return selected_; }
    bool IsSelected(BufferKind kind) const { return selected_ == &buffers_[static_cast<u32>(kind)]; }
    void Select(BufferKind kind);
    // Ends the recording and returns its commands: none if no buffer was ever selected.
    RecordedBatch Finish();

  private:
    BatchSegment StartOfRun(std::size_t kind) { return BatchSegment(buffers_[kind]); }
    // Appends the selected buffer's run to the batch, and starts the buffer's next run.
    void AppendBatchSegment();

    std::array<CommandBuffer, BufferKinds> buffers_;
    // For each buffer, the commands that are not yet in `batch_`.
    std::array<BatchSegment, BufferKinds> runs_;
    CommandBuffer* selected_ = nullptr;
    RecordedBatch batch_;
};

}  // namespace BRIVO

#pragma once

#include <array>

#include "gpu/command_buffer.h"

namespace BRIVO {

// A command list records into several buffers, each for its own sort of work.
enum class BufferKind : u32 {
    Graphics,         // draws and their state
    Compute,          // dispatches
    BuiltIn,          // copies, clears, resolves
    Copy,             // for the copy engine, which queues have no context for: no entry selects it
    MachineLearning,  // the dispatches of meta-commands
};
inline constexpr std::size_t BufferKinds = 5;

// Commands as queues hand them to the GPU.
struct RecordedBatch {
    u64 address = 0;
    u32 length = 0;  // up to the first jump
    BufferKind firstKind{};
    bool needsCopyEngine = false;  // for a part of it
    void* link = nullptr;          // where the commands end: room for a CmdBatchJump
    static constexpr u64 End = 0, Nowhere = ~u64{0};
    u64 next = Nowhere;  // what stands there

    explicit operator bool() const { return link != nullptr; }
    // Has the GPU go on at an address, or end. Nothing is written when it does so already: it may be at it.
    void ContinueAt(u64 address);
    // Lets another one follow, with which this one then ends.
    void Append(const RecordedBatch& other);
};

// The buffers of a list, and the order in which the GPU runs what is in them: that in which they were
// selected. What is written to another buffer than the selected one runs when that one is next selected, and
// never if it is not.
class CommandStreams {
  public:
    CommandStreams();

    void Initialize(GpuPool& pool, ResidencyValue& residency);
    // Gives back the memory and what was recorded into it.
    void Release() noexcept;

    CommandBuffer& operator[](BufferKind kind) { return buffers_[static_cast<u32>(kind)]; }
    // Null until one is selected.
    CommandBuffer* Selected() const { return selected_; }
    bool IsSelected(BufferKind kind) const { return selected_ == &buffers_[static_cast<u32>(kind)]; }
    void Select(BufferKind kind);
    // Ends the recording. Empty when no buffer was ever selected.
    RecordedBatch Finish();

  private:
    BatchSegment StartOfRun(std::size_t kind) { return BatchSegment(buffers_[kind]); }
    // Ends the run of the selected buffer, and lets it follow those before.
    void AppendBatchSegment();

    std::array<CommandBuffer, BufferKinds> buffers_;
    // What was written to each buffer since it was last left.
    std::array<BatchSegment, BufferKinds> runs_;
    CommandBuffer* selected_ = nullptr;
    RecordedBatch batch_;
};

}  // namespace BRIVO

#pragma once

#include <set>

#include "cmdlist/indirect/indirect_call.h"
#include "ddi/barriers.h"

namespace BRIVO {

// Gathers the patch kernels of consecutive indirect calls in a side buffer, so that all of them run at the
// first call, and the pipeline changes only once. A batch lasts until a call uses a buffer that a barrier has
// transitioned since the batch began.
class SecondLevelBatch {
  public:
    enum class Mode {
        ByCount,    // unrolls the same calls as without a batch
        Learning,   // unrolls calls whose buffers ended a small batch in an earlier recording
        Unrolling,  // unrolls every call it can
    };
    // A batch of up to `limit` commands is small.
    SecondLevelBatch(Mode mode, u32 limit) : mode_(mode), limit_(limit) {}

    void Begin(GpuPool& commands, ResidencyValue& residency);
    void Close();
    void Release() noexcept;

    bool ChoosesPath() const { return mode_ != Mode::ByCount; }
    bool PrefersUnrolled(const IndirectCall& call) const;

    void TrackIndirectArgumentBarriers(std::span<const ddi::ResourceBarrier> barriers);

    // Adds the call to the current batch or to a new one. Returns the buffer into which its patch kernel is
    // to be dispatched.
    CommandBuffer& UpdateIndirectBatch(const IndirectCall& call);
    // Whether the list already calls the current batch.
    bool IsCalled() const { return isCalled_; }
    // Writes the command that calls the current batch.
    void EmitCall(CommandBuffer& caller);

  private:
    struct Entry {
        u64 endingBuffers[2]{};  // the argument and count buffers whose transition ended the batch, or 0
        u64 commands = 0;
    };

    void TerminateSegment();

    const Mode mode_;
    const u32 limit_;
    CommandBuffer buffer_;
    u64 start_ = 0;  // of the current batch
    bool isCalled_ = false;
    std::vector<Entry> entries_;
    std::set<u64> transitioned_;  // addresses of buffers, since the current batch began
    std::set<u64> unrolled_;      // buffers whose calls are unrolled; kept when the list is reset
};

}  // namespace BRIVO

#pragma once

#include <set>

#include "cmdlist/indirect/indirect_call.h"
#include "ddi/barriers.h"

namespace BRIVO {

// Gathers the patch kernels of consecutive indirect calls in a side buffer, so that they run together at the
// first of them, and the pipeline changes once. A batch lasts until a call uses a buffer that a barrier has
// transitioned since.
class SecondLevelBatch {
  public:
    enum class Mode {
        ByCount,    // the usual rule says which calls are unrolled
        Learning,   // those whose buffers cut a small batch short in an earlier recording
        Unrolling,  // all that can be
    };
    // A batch of up to `limit` commands is small.
    SecondLevelBatch(Mode mode, u32 limit) : mode_(mode), limit_(limit) {}

    void Begin(GpuPool& commands, ResidencyValue& residency);
    void Close();
    void Release() noexcept;

    bool ChoosesPath() const { return mode_ != Mode::ByCount; }
    bool PrefersUnrolled(const IndirectCall& call) const;

    void TrackIndirectArgumentBarriers(std::span<const ddi::ResourceBarrier> barriers);

    // Takes the call into the running batch or into a new one. Answers where its patch kernel is dispatched.
    CommandBuffer& UpdateIndirectBatch(const IndirectCall& call);
    // Whether the list runs the batch yet, and the command that does.
    bool IsCalled() const { return isCalled_; }
    void EmitCall(CommandBuffer& caller);

  private:
    struct Entry {
        u64 endingBuffers[2]{};  // of the arguments and the count that ended it; or 0
        u64 commands = 0;
    };

    void TerminateSegment();

    const Mode mode_;
    const u32 limit_;
    CommandBuffer buffer_;
    u64 start_ = 0;  // of the running batch
    bool isCalled_ = false;
    std::vector<Entry> entries_;
    std::set<u64> transitioned_;  // addresses of buffers, since the running batch began
    std::set<u64> unrolled_;      // likewise; they outlast a reset
};

}  // namespace BRIVO

#pragma once

#include <atomic>
#include <memory>
#include <span>

#include "gpu/pipeline_select.h"
#include "pipeline/derivatives.h"

namespace BRIVO {

struct AsyncMeta;
struct Device;
class InjectedStages;
class PipelineVariants;
struct StoredPipeline;
struct VariantValues;

// How thoroughly programs are compiled. A quick build is ready sooner; a twin with the final programs
// replaces it later.
struct BuildMode {
    enum : u32 { Final = 0, Quick = 3 };
};

// How to build a pipeline state.
struct BuildRequest {
    u32 mode = BuildMode::Final;
    bool isTwin = false;
    const VariantValues* variant = nullptr;  // the root values that its programs may take for granted
    const StoredPipeline* stored = nullptr;  // of the same kind; if set, no compile is needed
    InjectedStages* injected = nullptr;
};

// The object behind a pipeline-state handle: the part that both kinds have in common. Command lists on any
// number of threads share it; its twin and its variants live as long as it does.
class PipelineState {
  public:
    virtual ~PipelineState();
    PipelineState(const PipelineState&) = delete;
    PipelineState& operator=(const PipelineState&) = delete;

    // Whether a twin or a variant may replace this pipeline state. Most draws need only this test.
    bool MayBeReplaced() const { return mayBeReplaced_; }
    // Returns this object or, if it is a quick build, its twin with the final programs as soon as that is
    // ready. The first call for a quick build requests the twin.
    const PipelineState& TwinOrSelf() const { return buildMode_ == BuildMode::Final ? *this : FindTwin(); }
    // Null if no root values are tracked. A variant returns the variants of the pipeline state that it
    // replaces.
    const PipelineVariants* Variants() const { return variants_; }

    // The mode in which its programs were compiled. Can be `Final` even if a quick build was requested.
    u32 CurrentBuildMode() const { return buildMode_; }
    u64 StateHash() const;

    PipelineSelectRecord mode;
    const u64 serial;  // unique, counted from 1
    Device& device;

  protected:
    PipelineState(Device& device, PipelineSelectRecord mode, const BuildRequest& request);

    // The constructor of a derived class may call one of these as its last step: ExpectTwin for a quick
    // build, AllowVariants for a final one.
    void ExpectTwin(u32 buildMode);
    void AllowVariants(TrackedRootTables tables);
    // Every derived class's destructor must call this first. Waits for a running build, and cancels those
    // that have not begun.
    void DetachAsyncBuildRecord();

    // Reports a kernel to the instrumentation tool, if there is one.
    void ReportKernel(u32 kind, u32 simdWidth, u64 identifier, std::span<const u8> code) const;

  private:
    friend class PipelineVariants;

    // Builds another pipeline state from the same description.
    virtual std::unique_ptr<PipelineState> Rebuild(const BuildRequest& request) const = 0;
    const PipelineState& FindTwin() const {
        if (const PipelineState* twin = twin_.load(std::memory_order_acquire)) return *twin;
        if (!isSubmitted_.load(std::memory_order_relaxed)) SubmitAsyncCompile();
        return *this;
    }
    [[gnu::cold]] void SubmitAsyncCompile() const noexcept;

    bool mayBeReplaced_ = false;
    const bool isVariant_;
    mutable std::atomic<bool> isSubmitted_ = false;
    u32 buildMode_ = BuildMode::Final;
    const u32 requestedMode_;
    mutable std::atomic<const PipelineState*> twin_ = nullptr;
    const PipelineVariants* variants_ = nullptr;

    std::shared_ptr<AsyncMeta> meta_;  // null if nothing is built in the background
    mutable std::unique_ptr<PipelineState> ownTwin_;
    std::unique_ptr<PipelineVariants> ownVariants_;
};

}  // namespace BRIVO

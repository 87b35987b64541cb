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

// How well programs are compiled. A quick build is there at once, and a twin with the final programs takes
// over when it is ready.
struct BuildMode {
    enum : u32 { Final = 0, Quick = 3 };
};

// What a pipeline state is built as.
struct BuildRequest {
    u32 mode = BuildMode::Final;
    bool isTwin = false;
    const VariantValues* variant = nullptr;  // the root values that its programs may take for granted
    const StoredPipeline* stored = nullptr;  // of the same kind: nothing is compiled then
    InjectedStages* injected = nullptr;
};

// The object behind a pipeline-state handle, in what both kinds have in common. Command lists on any number
// of threads share it; its twin and its variants live as long as it does.
class PipelineState {
  public:
    virtual ~PipelineState();
    PipelineState(const PipelineState&) = delete;
    PipelineState& operator=(const PipelineState&) = delete;

    // Whether `TwinOrSelf` or `Variants` may have a better one: the only test that most draws need.
    bool MayBeReplaced() const { return mayBeReplaced_; }
    // The twin once it is built. The first call asks the runtime for that build.
    const PipelineState& TwinOrSelf() const { return buildMode_ == BuildMode::Final ? *this : FindTwin(); }
    // Null where no root values are tracked. A variant has those of the state that it is a variant of.
    const PipelineVariants* Variants() const { return variants_; }

    // `Quick` only while the programs are not the final ones.
    u32 CurrentBuildMode() const { return buildMode_; }
    u64 StateHash() const;

    PipelineSelectRecord mode;
    const u64 serial;  // from 1 on, never the same for two
    Device& device;

  protected:
    PipelineState(Device& device, PipelineSelectRecord mode, const BuildRequest& request);

    // The last step of a constructor: a quick build gets a twin, and a final one may get variants.
    void ExpectTwin(u32 buildMode);
    void AllowVariants(TrackedRootTables tables);
    // The first step of a destructor: waits for a build that is running, and ends those that have not begun.
    void DetachAsyncBuildRecord();

    // Tells the instrumentation tool, if there is one.
    void ReportKernel(u32 kind, u32 simdWidth, u64 identifier, std::span<const u8> code) const;

  private:
    friend class PipelineVariants;

    // Another one from the same description.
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

    std::shared_ptr<AsyncMeta> meta_;  // null where nothing is built in the background
    mutable std::unique_ptr<PipelineState> ownTwin_;
    std::unique_ptr<PipelineVariants> ownVariants_;
};

}  // namespace BRIVO

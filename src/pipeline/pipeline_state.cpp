#include "pipeline/pipeline_state.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/background_build.h"
#include "pipeline/variants.h"

namespace BRIVO {

PipelineState::PipelineState(Device& ofDevice, PipelineSelectRecord firstMode, const BuildRequest& request)
    : mode(firstMode),
      serial(Instrumentation::NextSerial()),
      device(ofDevice),
      isVariant_(request.variant != nullptr),
      requestedMode_(request.mode) {}

PipelineState::~PipelineState() = default;

u64 PipelineState::StateHash() const {
    const u32 isVariant = isVariant_;
    return HashWords(&isVariant, 1, HashWords(&requestedMode_, 1));
}

void PipelineState::ExpectTwin(u32 buildMode) {
    meta_ = std::make_shared<AsyncMeta>();
    buildMode_ = buildMode;
    mayBeReplaced_ = true;
}

void PipelineState::AllowVariants(TrackedRootTables tables) {
    if (std::ranges::all_of(tables, &TrackedRootTable::empty)) return;
    meta_ = std::make_shared<AsyncMeta>();
    ownVariants_ = std::make_unique<PipelineVariants>(*this, std::move(tables));
    variants_ = ownVariants_.get();
    mayBeReplaced_ = true;
}

void PipelineState::DetachAsyncBuildRecord() {
    if (meta_ == nullptr) return;
    const std::lock_guard lock(meta_->mutex);
    meta_->hasOwner = false;
}

// Requests the build only once for each pipeline state, even if it fails.
void PipelineState::SubmitAsyncCompile() const noexcept {
    if (isSubmitted_.exchange(true)) return;
    static_cast<void>(Guard([this] {
        PostBuild(device.tasks, DeviceTaskRing::Queue::Compile, meta_, [this] {
            ownTwin_ = Rebuild({.isTwin = true});
            twin_.store(ownTwin_.get(), std::memory_order_release);
        });
    }));
}

void PipelineState::ReportKernel(u32 kind, u32 simdWidth, u64 identifier, std::span<const u8> code) const {
    device.adapter.instrumentation.ReportKernelToInstrumentation(device, serial, kind, simdWidth, identifier,
                                                                 code);
}

}  // namespace BRIVO

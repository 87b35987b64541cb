#include "pipeline/variants.h"

#include "core/device.h"
#include "pipeline/background_build.h"

namespace BRIVO {

const PipelineState* PipelineVariants::Find(u64 key, const VariantValues& values) const {
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = variants_.find(key); found != variants_.end()) return found->second.get();
        if (variants_.size() >= source_.device.shaderTracking.maxVariants) return nullptr;
        variants_.emplace(key, nullptr);
    }
    RequestPipelineVariantBuild(key, values);
    return nullptr;
}

// Call this without the lock: the build may run at once, and takes it.
void PipelineVariants::RequestPipelineVariantBuild(u64 key, const VariantValues& values) const {
    PostBuild(source_.device.tasks, DeviceTaskRing::Queue::Ordinary, source_.meta_,
              [this, key, values] { BuildVariant(key, values); });
}

void PipelineVariants::BuildVariant(u64 key, const VariantValues& values) const {
    std::unique_ptr<PipelineState> variant = source_.Rebuild({.variant = &values});
    variant->variants_ = this;
    variant->mayBeReplaced_ = true;
    const std::lock_guard lock(mutex_);
    variants_[key] = std::move(variant);
}

}  // namespace BRIVO

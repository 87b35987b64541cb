#pragma once

#include <mutex>
#include <unordered_map>

#include "pipeline/pipeline_state.h"
#include "shader/variant_values.h"

namespace BRIVO {

// Builds of one pipeline state for root values that its shaders would gain from knowing.
class PipelineVariants {
  public:
    PipelineVariants(const PipelineState& source, TrackedRootTables tables)
        : source_(source), tables_(std::move(tables)) {}

    // What draws use while there is no variant for their values.
    const PipelineState& Source() const { return source_; }
    // What to look at in the root arguments, in the order of `VariantValues::stages`.
    const TrackedRootTables& Tracked() const { return tables_; }

    // The variant for `values`, which have this key. Null until it is built: the first call asks for that,
    // unless the pipeline state has as many variants as it may. Takes a lock, so remember the answer.
    const PipelineState* Find(u64 key, const VariantValues& values) const;

  private:
    void RequestPipelineVariantBuild(u64 key, const VariantValues& values) const;
    void BuildVariant(u64 key, const VariantValues& values) const;

    const PipelineState& source_;
    const TrackedRootTables tables_;
    mutable std::mutex mutex_;                                                  // guards variants_
    mutable std::unordered_map<u64, std::unique_ptr<PipelineState>> variants_;  // null: asked for
};

}  // namespace BRIVO

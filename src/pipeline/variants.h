#pragma once

#include <mutex>
#include <unordered_map>

#include "pipeline/pipeline_state.h"
#include "shader/variant_values.h"

namespace BRIVO {

// The variants of one pipeline state: builds for certain root values, which make its shaders faster.
class PipelineVariants {
  public:
    PipelineVariants(const PipelineState& source, TrackedRootTables tables)
        : source_(source), tables_(std::move(tables)) {}

    // The pipeline state that has these variants. It is used while there is no variant for the root values.
    const PipelineState& Source() const { return source_; }
    // The root values to check, in the order of `VariantValues::stages`.
    const TrackedRootTables& Tracked() const { return tables_; }

    // The variant for `values`, whose hash is `key`. Null until it is built. The first call requests the
    // build, unless the pipeline state has as many variants as it may. Takes a lock, so remember the result.
    const PipelineState* Find(u64 key, const VariantValues& values) const;

  private:
    void RequestPipelineVariantBuild(u64 key, const VariantValues& values) const;
    void BuildVariant(u64 key, const VariantValues& values) const;

    const PipelineState& source_;
    const TrackedRootTables tables_;
    mutable std::mutex mutex_;                                                  // guards variants_
    mutable std::unordered_map<u64, std::unique_ptr<PipelineState>> variants_;  // null until it is built
};

}  // namespace BRIVO

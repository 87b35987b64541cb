#pragma once

#include <atomic>

#include "gpu/pipeline_select.h"

namespace BRIVO {

// The object behind a pipeline-state handle, in what both kinds have in common.
struct PipelineState {
    PipelineSelectRecord mode;
    const u64 serial = ++last_;  // by which the instrumentation tool knows it

  private:
    static inline std::atomic<u64> last_;
};

}  // namespace BRIVO

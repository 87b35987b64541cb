#pragma once

#include "gpu/pipeline_select.h"

namespace BRIVO {

// The object behind a pipeline-state handle, in what both kinds have in common.
struct PipelineState {
    PipelineMode mode;
};

}  // namespace BRIVO

#pragma once

#include "pipeline/pipeline_state.h"

namespace BRIVO {

class CommandList;

// Whether the list knows the root arguments that a draw or dispatch runs with.
enum class RootValues {
    AsSet,        // they are as the application has set them
    ChangedByGpu  // an indirect command may change them, so no variant can be used
};

// Returns the best build of a pipeline state that is ready: the variant for the current root values, its twin
// or itself. Requests the builds that are missing. Only needed if the pipeline state `MayBeReplaced`.
const PipelineState& SelectPipelineVariant(CommandList& list, const PipelineState& bound,
                                           RootValues rootValues = RootValues::AsSet);

}  // namespace BRIVO

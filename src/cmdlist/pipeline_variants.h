#pragma once

#include "pipeline/pipeline_state.h"

namespace BRIVO {

class CommandList;

// Whose root arguments a draw or dispatch runs with.
enum class RootValues {
    AsSet,        // those that the list knows
    ChangedByGpu  // an indirect command may bring others, for which no variant is right
};

// The best build of a pipeline state that there is by now: its twin, or the variant of that for the root
// values in force. Asks for those that are missing. Only needed where the pipeline state `MayBeReplaced`.
const PipelineState& SelectPipelineVariant(CommandList& list, const PipelineState& bound,
                                           RootValues rootValues = RootValues::AsSet);

}  // namespace BRIVO

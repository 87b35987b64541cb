#pragma once

#include "shader/compile_settings.h"
#include "shader/graphics_source.h"

// Fills the records that describe a graphics pipeline to the compiler module. The records must be zero
// before, and point into `source` afterwards. The two Prepare functions return whether `RemoveNoOpBlending`
// has changed the blend state.

namespace BRIVO {

// For a pipeline without a mesh shader. Requests the final programs, and leaves out the linkage between
// stages.
bool PrepareGraphicsCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                                 siblings::GraphicsCompileInputs& inputs);
void SetCompileMode(siblings::GraphicsCompileInputs& inputs, u32 compileMode);

// For a pipeline with a mesh shader.
bool PrepareLinkedCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                               siblings::LinkedCompileInput& input);
siblings::PipelineDescription DescribePipeline(const siblings::LinkedCompileInput& input);

}  // namespace BRIVO

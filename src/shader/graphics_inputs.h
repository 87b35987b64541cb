#pragma once

#include "shader/compile_settings.h"
#include "shader/graphics_source.h"

// Fills the records that describe a graphics pipeline to the compiler module. The records must be zero
// before, and point into `source` afterwards. The two Prepare functions return whether `RemoveNoOpBlending`
// has changed the blend state.

namespace BRIVO {

// For the final programs, and without the linkage between them.
bool PrepareGraphicsCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                                 siblings::GraphicsCompileInputs& inputs);
void SetCompileMode(siblings::GraphicsCompileInputs& inputs, u32 compileMode);

// Pipelines with a mesh shader.
bool PrepareLinkedCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                               siblings::LinkedCompileInput& input);
siblings::PipelineDescription DescribePipeline(const siblings::LinkedCompileInput& input);

}  // namespace BRIVO

#pragma once

#include "shader/compile_settings.h"
#include "shader/graphics_source.h"

namespace BRIVO {

// The key under which the runtime's cache keeps all programs of a pipeline with a mesh shader.
u64 HashLinkedPipelineKey(const GraphicsCompileArgs& source, const siblings::LinkedCompileInput& input,
                          const CompileSettings& settings);

u32 HashStreamOutputDecl(const StreamOutput& declaration);

}  // namespace BRIVO

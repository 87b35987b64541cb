#pragma once

#include "gpu/urb_partition.h"
#include "shader/compile_settings.h"
#include "shader/compiled_shaders.h"
#include "shader/graphics_source.h"

namespace BRIVO {

// Finds and makes the programs of a device's graphics pipeline states.
class GraphicsCompiler {
  public:
    GraphicsCompiler(const ShaderCompiler& compiler, const ProgramCache& cache,
                     const CompileSettings& settings, UrbTable urbTable)
        : compiler_(compiler), cache_(cache), settings_(settings), urbTable_(urbTable) {}

    // Returns the final programs if all of them exist already, else programs in the compile mode of `source`.
    // Each stage is compiled once for all pipeline states that agree in what it depends on. A pipeline with a
    // mesh shader is compiled as a whole instead, and always to its final programs.
    GraphicsProgramState CompileGraphicsShaders(const GraphicsCompileArgs& source);

  private:
    class StageWalk;
    GraphicsProgramState CompileStageByStage(const GraphicsCompileArgs& source);
    GraphicsProgramState CompileLinked(const GraphicsCompileArgs& source) const;

    const ShaderCompiler& compiler_;
    const ProgramCache& cache_;
    const CompileSettings settings_;
    const UrbTable urbTable_;
    CompiledShaders shaders_;
};

// The sizes of the entries that each stage passes to the next.
UrbEntrySizes EntrySizesOf(const GraphicsProgramState& programs);

}  // namespace BRIVO

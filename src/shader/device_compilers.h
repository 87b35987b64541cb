#pragma once

#include "shader/compute_compiler.h"
#include "shader/graphics_compiler.h"

namespace BRIVO {

// Where a device gets the programs of its pipeline states from.
struct DeviceCompilers {
    DeviceCompilers(const ShaderCompiler& compiler, const ProgramCache& cache,
                    const CompileSettings& settings, UrbTable urbTable)
        : compute(compiler, cache, settings), graphics(compiler, cache, settings, urbTable) {}

    ComputeCompiler compute;
    GraphicsCompiler graphics;
};

}  // namespace BRIVO

#pragma once

#include "ml/mlss/shader.h"

namespace BRIVO::MLSS {

struct PlannedBytes {
    u64 persistent;
    u64 temporary;
};

// Lays out a shader's two buffers, and sets the offsets in the shader and its helpers. The persistent buffer
// has the output of the mask shader, then a copy of each static or managed tensor, or what a helper makes
// from it. The temporary buffer has what helpers make from all other tensors. `tensors` are those of the
// description for which the shader was selected. Throws DXGI_ERROR_UNSUPPORTED if a buffer would reach 4 GiB.
PlannedBytes PlanMlssShaderResources(ShaderImpl& shader,
                                     const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors);

}  // namespace BRIVO::MLSS

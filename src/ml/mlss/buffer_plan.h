#pragma once

#include "ml/mlss/shader.h"

namespace BRIVO::MLSS {

struct PlannedBytes {
    u64 persistent;
    u64 temporary;
};

// Gives a region to the mask, to what each helper writes and to a copy of each tensor with flags, in the
// order of the operands, and sets their offsets on the shader and its helpers. The mask and what comes from a
// tensor with flags go into the persistent buffer, the rest into the temporary one. `tensors` are those of
// the description for which the shader was selected. Throws DXGI_ERROR_UNSUPPORTED when a buffer would reach
// 4 GiB.
PlannedBytes PlanMlssShaderResources(ShaderImpl& shader,
                                     const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors);

}  // namespace BRIVO::MLSS

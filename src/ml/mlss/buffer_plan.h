#pragma once

#include "ml/mlss/shader.h"

namespace BRIVO::MLSS {

struct PlannedBytes {
    u64 persistent;
    u64 temporary;
};

// Lays out the persistent and the temporary buffer of a shader, and sets the offsets in the shader and its
// helpers. The mask comes first. Then each operand gets a region if a helper writes it, or if its tensor is
// static or managed, and therefore copied. The mask and everything that comes from a static or managed tensor
// go into the persistent buffer, the rest into the temporary one. `tensors` are those of the description for
// which the shader was selected. Throws DXGI_ERROR_UNSUPPORTED when a buffer would reach 4 GiB.
PlannedBytes PlanMlssShaderResources(ShaderImpl& shader,
                                     const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors);

}  // namespace BRIVO::MLSS

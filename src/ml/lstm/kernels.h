#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/lstm/kernel_options.h"

// Builds the two kernels of a step. Their long options are written only when the shader cache lacks them.

namespace BRIVO {

MlKernel BuildLstmGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step);
// The element-wise kernel. `direction` counts the LSTM's own.
MlKernel BuildEtlGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step, u32 direction);

}  // namespace BRIVO

#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/lstm/kernel_options.h"

// Builds the two kernels of a step. Their long build options are written only if the shader cache does not
// have the kernel.

namespace BRIVO {

MlKernel BuildLstmGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step);
// The element-wise kernel. For `direction`, see FormatLstmEltKernelOptions.
MlKernel BuildEtlGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step, u32 direction);

}  // namespace BRIVO

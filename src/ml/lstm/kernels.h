#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/lstm/kernel_options.h"

// Builds the two kernels of a step. The text of their build options is long, so it is built only if the
// shader cache does not have the kernel.

namespace BRIVO {

MlKernel BuildLstmGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step);
// The element-wise kernel. For `direction`, see FormatLstmEltKernelOptions.
MlKernel BuildEtlGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step, u32 direction);

}  // namespace BRIVO

#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"
#include "ml/tensor.h"

// Moves tensors into the persistent resource as they are, with the gaps that their strides leave.

namespace BRIVO {

MlKernel PrepareTensorCopyKernel(Device& device, TensorDataType type);

// `source` and `destination` are surfaces; `offset` counts elements of the destination.
void RecordTensorCopy(CommandList& list, const MlKernel& kernel, const TensorShape& tensor, u32 source,
                      u32 destination, u32 offset);

}  // namespace BRIVO

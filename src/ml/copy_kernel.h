#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"
#include "ml/tensor.h"

// Copies tensors into the persistent resource as they are, with the gaps that their strides leave.

namespace BRIVO {

struct CopyConstants {
    static constexpr u32 GroupWidth = 16;

    u32 count;
    u32 inputOffset;
    u32 outputOffset;

    static CopyConstants Of(const TensorShape& tensor, u32 outputOffset = 0);
    ThreadGroups Groups() const;
};

MlKernel PrepareTensorCopyKernel(Device& device, TensorDataType type);

// `source` and `destination` are the low halves of the buffers' descriptor handles. The copy begins at
// element `offset` of the destination.
void RecordTensorCopy(CommandList& list, const MlKernel& kernel, const TensorShape& tensor, u32 source,
                      u32 destination, u32 offset);

}  // namespace BRIVO

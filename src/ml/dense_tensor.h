#pragma once

#include <limits>

#include "ml/tensor.h"

// Most tensors are dense: four dimensions in NCHW order, without gaps or alignment requirements.
// `CompleteIfDense` recognizes such a tensor in one pass over its dimensions. No further checks of its
// strides are needed: a dense tensor is aligned, addressable, not empty and not broadcast.

namespace BRIVO {

// Fills in the strides of a dense tensor as `FillPackedTensorStrides` would. Returns false and changes
// nothing for any other.
inline bool CompleteIfDense(MetaCommandTensorDesc& tensor) {
    u64 strides[OperatorDimensions];
    u64 count = 1;
    u64 allBits = 0;  // all sizes and products, ORed: a product overflows only if a factor is too large
#pragma GCC unroll 4
    for (std::size_t i = OperatorDimensions; i-- > 0;) {
        const u64 size = tensor.Size[i], stride = tensor.Stride[i];
        if (tensor.StrideAlignment[i] != 1 || (stride != count && (stride != 0 || size != 1))) return false;
        strides[i] = count;
        count *= size;
        allBits |= size | count;
    }
    if (tensor.DimensionCount != OperatorDimensions || count == 0 ||
        allBits > std::numeric_limits<i32>::max())
        return false;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < OperatorDimensions; ++i) tensor.Stride[i] = strides[i];
    return true;
}

}  // namespace BRIVO

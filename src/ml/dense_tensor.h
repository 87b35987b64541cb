#pragma once

#include <limits>

#include "ml/tensor.h"

// Most tensors are dense: four dimensions in NCHW order, without gaps and without demands on alignment. One
// pass tells, and such a tensor keeps every rule about strides: it is aligned, addressable, not empty and not
// broadcast.

namespace BRIVO {

// False, and no change, for any other tensor. A dense one gets what `FillPackedTensorStrides` would give it.
inline bool CompleteIfDense(MetaCommandTensorDesc& tensor) {
    u64 strides[OperatorDimensions];
    u64 count = 1,
        allBits = 0;  // a product can only overflow when one of its factors has left a high bit here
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

#pragma once

#include <limits>

#include "ml/tensor.h"

// Most tensors are dense: four dimensions in NCHW order, without gaps or alignment requirements. One pass
// recognizes them, and they satisfy every rule about strides: they are aligned, addressable, not empty and
// not broadcast.

namespace BRIVO {

// Fills in the strides of a dense tensor as `FillPackedTensorStrides` would. Returns false and changes
// nothing for any other.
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

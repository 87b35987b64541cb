#pragma once

#include "ml/convolution/description.h"
#include "tests/ml/tensors.h"

namespace ml_test {

// Where Winograd's transformed weights are kept as halves: its way back magnifies their rounding.
inline constexpr double HalfWinogradTermError = 0x1p-9;

// What a convolution makes of its tensors, by its definition; `bias` is not read when the description has
// none. `termError` is by how much of its size the kernel may miss each product.
std::function<Expected(const Index&)> ConvolutionReference(const ConvolutionCreateDesc& convolution,
                                                           const TensorData& input, const TensorData& filter,
                                                           const TensorData& bias, double termError = 0);

}  // namespace ml_test

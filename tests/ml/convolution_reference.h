#pragma once

#include "ml/convolution/description.h"
#include "tests/ml/tensors.h"

namespace ml_test {

// The relative error of each product if Winograd's transformed weights are stored as halves: the inverse
// transform magnifies their rounding.
inline constexpr double HalfWinogradTermError = 0x1p-9;

// Computes a convolution by its definition. `bias` is not read if the description has none. `termError` is
// the relative error that the kernel may make in each product.
std::function<Expected(const Index&)> ConvolutionReference(const ConvolutionCreateDesc& convolution,
                                                           const TensorData& input, const TensorData& filter,
                                                           const TensorData& bias, double termError = 0);

}  // namespace ml_test

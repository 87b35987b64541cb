#pragma once

#include "ml/mlss/shader.h"

// The shaders of matrix products. Their buffers are A, B, C if there is one, and the output. The operands'
// offsets in them are root constants.

namespace BRIVO::MLSS {

// Takes any kernel from GemmNN to GemvHalf that can compute this product.
MlssShaderHandle CreateGemmShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm);
// `gemm` is `convolution` as a matrix product.
MlssShaderHandle CreateGemmBasedShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm,
                                       const MlssConvolutionDesc& convolution);

}  // namespace BRIVO::MLSS

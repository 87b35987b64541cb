#pragma once

#include "ml/mlss/shader.h"

// The shaders of matrix products. Their buffers are A, B, C when there is one, and the output; their offsets
// are root constants.

namespace BRIVO::MLSS {

// For any kernel from GemmNN to GemvHalf that can compute this product.
MlssShaderHandle CreateGemmShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm);
// `gemm` is the convolution's implicit product.
MlssShaderHandle CreateGemmBasedShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm,
                                       const MlssConvolutionDesc& convolution);

}  // namespace BRIVO::MLSS

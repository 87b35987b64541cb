#pragma once

#include "ml/mlss/descriptions.h"

// What is asked of an application's description before any selector sees it. Behind these tests all tensors
// have four dimensions, a known type and sizes that agree, and every number fits 32 bits.

namespace BRIVO::MLSS {

bool IsConvolutionDescSelectable(const ConvolutionCreateDesc& convolution);
bool IsConvolutionQuerySelectable(const ConvolutionQueryDesc& convolution);

bool IsGemmDescSelectable(const GemmCreateDesc& gemm);
bool IsGemmQuerySelectable(const GemmQueryDesc& gemm);
// The rest of the test, for which transposed vectors must be folded.
bool CanKernelsRead(const MlssGemmDesc& gemm);

}  // namespace BRIVO::MLSS

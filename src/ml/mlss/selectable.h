#pragma once

#include "ml/mlss/descriptions.h"

// The tests that an application's description must pass before any selector sees it. After them, all tensors
// have four dimensions, a known type and a size that kernels can address. Except in a query, their sizes
// agree too, and every number fits 32 bits.

namespace BRIVO::MLSS {

bool IsConvolutionDescSelectable(const ConvolutionCreateDesc& convolution);
bool IsConvolutionQuerySelectable(const ConvolutionQueryDesc& convolution);

bool IsGemmDescSelectable(const GemmCreateDesc& gemm);
bool IsGemmQuerySelectable(const GemmQueryDesc& gemm);
// The rest of the test for a GEMM, to be called when its transposed vectors have been folded.
bool CanKernelsRead(const MlssGemmDesc& gemm);

}  // namespace BRIVO::MLSS

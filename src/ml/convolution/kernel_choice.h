#pragma once

#include "ml/convolution/record.h"

// Which variant computes a convolution. Only arithmetic: nothing is compiled here.

namespace BRIVO {

enum class ConvVariant { Default, GemmLike, GemmBased, Winograd, Plugin, Kz };

// The first of the fast variants that takes it; when none does, the one of the next function.
ConvVariant SelectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);
// GEMM-like or default, which between them take every convolution without groups.
ConvVariant SelectDirectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);

// The input is the matrix of its windows as it stands.
bool IsPointwiseConvolution(const ConvolutionRecord& record);
// Whether the default variant reads a mask and the input itself, in place of a padded copy.
bool IsMaskNeeded(const ConvolutionRecord& record);

}  // namespace BRIVO

#pragma once

#include "ml/convolution/record.h"

// Chooses the variant that computes a convolution. This is only arithmetic: nothing is compiled here.

namespace BRIVO {

enum class ConvVariant { Default, GemmLike, GemmBased, Winograd, Plugin, Kz };

// Returns the first fast variant that supports the convolution, or else the result of
// SelectDirectConvolutionKernel.
ConvVariant SelectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);
// Returns GemmLike or Default, which together support every convolution without groups. Throws for any other.
ConvVariant SelectDirectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);

// Whether each window is a single pixel of the input. The input itself is then the matrix of its windows.
bool IsPointwiseConvolution(const ConvolutionRecord& record);
// Whether the default variant reads a mask and the input itself, in place of a padded copy.
bool IsMaskNeeded(const ConvolutionRecord& record);

}  // namespace BRIVO

#pragma once

#include "ml/convolution/record.h"

// Which variant computes a convolution. Only arithmetic: nothing is compiled here.

namespace BRIVO {

enum class ConvVariant { Default, GemmLike, GemmBased, Winograd, Plugin, Kz };

// The first fast variant that supports the convolution, or else the result of SelectDirectConvolutionKernel.
ConvVariant SelectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);
// Returns GemmLike or Default. Together, these support every convolution without groups.
ConvVariant SelectDirectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware);

// Whether the windows are the single pixels of the input, so that the input itself is the matrix of its
// windows.
bool IsPointwiseConvolution(const ConvolutionRecord& record);
// Whether the default variant reads a mask and the input itself, in place of a padded copy.
bool IsMaskNeeded(const ConvolutionRecord& record);

}  // namespace BRIVO

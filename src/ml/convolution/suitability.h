#pragma once

#include "ml/convolution/description.h"

// Whether a fast kernel can compute a convolution and is worth using, judged by sizes and attributes.
// Creation also checks how the tensors lie in memory.

namespace BRIVO {

bool SuitsWinograd(const ConvolutionQueryDesc& convolution);
bool SuitsPlugin(const ConvolutionQueryDesc& convolution);
bool SuitsKz(const ConvolutionQueryDesc& convolution);

}  // namespace BRIVO

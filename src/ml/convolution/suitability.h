#pragma once

#include "ml/convolution/description.h"

// Whether a fast kernel can compute a convolution, and gains by it, as far as sizes and attributes tell. The
// capability query goes by this alone; creation also looks at how the tensors lie in memory.

namespace BRIVO {

bool SuitsWinograd(const ConvolutionQueryDesc& convolution);
bool SuitsPlugin(const ConvolutionQueryDesc& convolution);
bool SuitsKz(const ConvolutionQueryDesc& convolution);

}  // namespace BRIVO

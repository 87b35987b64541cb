#pragma once

#include "ml/mlss/shader.h"

// The shaders that prepare an operand for another one. Each takes its input, if it has one, and its output.

namespace BRIVO::MLSS {

// All elements from the tensor's first to its last, with the gaps.
MlssShaderHandle CreateCopyShader(const TensorShape& tensor);

// Which columns and rows of the padded input are the input's own. Null unless the image is large and keeps
// its size: any other gets a padded copy.
MlssShaderHandle CreateMaskShader(const MlssConvolutionDesc& convolution);
MlssShaderHandle CreatePaddingShader(const MlssConvolutionDesc& convolution);
MlssShaderHandle CreateExpand2ColShader(const MlssConvolutionDesc& convolution);

// The kernels write only the layouts that a convolution kernel reads. The others have their options.
MlssShaderHandle CreateWeightReorderShader(const MetaCommandTensorDesc& filter, OperandLayout layout,
                                           const MlssSettings& settings);

// The block from which the Winograd kernels take their activation.
MlssShaderHandle CreateWinogradParamShader(const MlssConvolutionDesc& convolution);
bool HasWinogradActivationCode(const MetaCommandOptionalActivation& activation);

}  // namespace BRIVO::MLSS

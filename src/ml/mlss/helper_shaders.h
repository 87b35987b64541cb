#pragma once

#include "ml/mlss/shader.h"

// The shaders that prepare an operand for another shader. Their buffers are the input, if they have one, and
// the output.

namespace BRIVO::MLSS {

// The shader copies the tensor from its first element to its last, with the gaps.
MlssShaderHandle CreateCopyShader(const TensorShape& tensor);

// The shader writes which columns and rows of the padded input are the input's own. Returns null unless the
// image is large and the output has the same size: any other input gets a padded copy.
MlssShaderHandle CreateMaskShader(const MlssConvolutionDesc& convolution);
MlssShaderHandle CreatePaddingShader(const MlssConvolutionDesc& convolution);
MlssShaderHandle CreateExpand2ColShader(const MlssConvolutionDesc& convolution);

// For a layout that no convolution kernel reads, the shader has build options, but does not compile.
MlssShaderHandle CreateWeightReorderShader(const MetaCommandTensorDesc& filter, OperandLayout layout,
                                           const MlssSettings& settings);

// The shader writes the block from which the Winograd kernels read their activation.
MlssShaderHandle CreateWinogradParamShader(const MlssConvolutionDesc& convolution);
bool HasWinogradActivationCode(const MetaCommandOptionalActivation& activation);

}  // namespace BRIVO::MLSS

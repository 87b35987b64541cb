#pragma once

#include "ml/mlss/shader.h"

// The shaders that compute a convolution directly. Their buffers are the input, the output and the reordered
// filter, then the bias and the output of the mask shader, if there are any. The operands' offsets in them
// are build options.

namespace BRIVO::MLSS {

MlssShaderHandle CreateDirectShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings);
MlssShaderHandle CreateGemmLikeShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings);
MlssShaderHandle CreateWinogradShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                                      const MlssSettings& settings);

// The base class of these three shaders.
class ConvolutionShader : public ShaderImpl {
  protected:
    // Adds a helper that reorders the filter. If the input needs padding and there is no `mask`, also adds
    // one that makes a padded copy of the input.
    ConvolutionShader(KernelId kernel, const MlssConvolutionDesc& convolution, const MlssSettings& settings,
                      OperandLayout weights, MlssShaderHandle mask);

    // `offsets` point to the words of `block` that hold the operands' offsets.
    template <class Block>
    void Publish(const MlssConvolutionDesc& convolution, const Block& block,
                 const ForOperands<u32*>& offsets) {
        Expose(block, SplitIndex);
        TakeOperands(convolution.Tensors(), offsets);
        if (mask_ != nullptr) ++bufferArgumentCount_;
    }

  private:
    static constexpr u32 SplitIndex = 0;  // the only root constant
};

}  // namespace BRIVO::MLSS

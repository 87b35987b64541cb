#pragma once

#include "ml/mlss/shader.h"

// The shaders that compute a convolution directly. Their buffers are the input, the output, the reordered
// filter, then the bias and what the mask shader writes, where they have those. Their offsets are build
// options.

namespace BRIVO::MLSS {

MlssShaderHandle CreateDirectShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings);
MlssShaderHandle CreateGemmLikeShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings);
MlssShaderHandle CreateWinogradShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                                      const MlssSettings& settings);

// What the three have in common.
class ConvolutionShader : public ShaderImpl {
  protected:
    // Gives the input a padded copy when it needs one and there is no `mask`, and the filter its new order.
    ConvolutionShader(KernelId kernel, const MlssConvolutionDesc& convolution, const MlssSettings& settings,
                      OperandLayout weights, MlssShaderHandle mask);

    // `offsets` are words of the block.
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

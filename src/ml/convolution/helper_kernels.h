#pragma once

#include "ml/convolution/input_passes.h"
#include "ml/convolution/kz_params.h"
#include "ml/convolution/variants.h"
#include "ml/convolution/weight_reorder.h"

// Builds the kernels that run ahead of a main kernel. Most take their sizes as constants, so that
// convolutions share them in the shader cache. Offsets count elements of the tensors' type.

namespace BRIVO {

template <class Constants>
std::vector<u32> WordsOfConstants(const Constants& constants) {
    std::vector<u32> words(sizeof constants / sizeof(u32));
    base::Store<Constants>(words.data(), 0, constants);
    return words;
}

ConvolutionPass PreparePaddingKernel(Device& device, const ConvolutionShape& shape, bool isChannelsLast);
ConvolutionPass PrepareExpandToColumnsKernel(Device& device, const ConvolutionShape& shape);
ConvolutionPass PrepareMaskKernel(Device& device, TensorDataType type, const MaskConstants& mask);
ConvolutionPass PrepareWinogradParamKernel(Device& device, const ConvolutionRecord& record, u32 offset);

ConvolutionPass PrepareWeightReorderKernel(Device& device, const ConvolutionShape& shape,
                                           const WeightLayout& layout, u32 offset);
// The transformed weights are as precise as the filter: halves would lose small ones and overflow on large
// ones.
ConvolutionPass PrepareWinogradFilterKernel(Device& device, const ConvolutionShape& shape, u32 offset);
ConvolutionPass PrepareKzWeightReorderKernel(Device& device, const ConvolutionRecord& record,
                                             const KzConvolutionParams& blocking, u32 offset);

}  // namespace BRIVO

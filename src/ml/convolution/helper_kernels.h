#pragma once

#include "ml/convolution/input_passes.h"
#include "ml/convolution/kz_params.h"
#include "ml/convolution/variants.h"
#include "ml/convolution/weight_reorder.h"

// Builds the kernels that run before a main kernel. Most of them take their sizes as constants, so that
// different convolutions can use the same kernel from the shader cache. Offsets count elements of the
// tensors' type.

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
// The kernel writes the transformed weights in the filter's own type. If those of a 32-bit filter were
// written in half precision, small ones would be lost and large ones would overflow.
ConvolutionPass PrepareWinogradFilterKernel(Device& device, const ConvolutionShape& shape, u32 offset);
ConvolutionPass PrepareKzWeightReorderKernel(Device& device, const ConvolutionRecord& record,
                                             const KzConvolutionParams& blocking, u32 offset);

}  // namespace BRIVO

#include "ml/convolution/input_passes.h"

#include "base/bytes.h"

namespace BRIVO {

using namespace Axis;
using namespace Spatial;

PaddingConstants PaddingConstants::Of(const ConvolutionShape& shape, const ConvTensor& padded,
                                      bool isChannelsLast) {
    const ConvTensor& input = shape.input;
    const ConvDimensions& pitch = padded.stride;
    return {.inputWidth = input.size[Width],
            .inputHeight = input.size[Height],
            .inputXPitch = input.stride[Width],
            .inputYPitch = input.stride[Height],
            .inputFeaturePitch = input.stride[Channel],
            .inputBatchPitch = input.stride[Batch],
            .outputWidth = pitch[Height] / (isChannelsLast ? input.size[Channel] : 1),
            .outputHeight = pitch[isChannelsLast ? Batch : Channel] / pitch[Height],
            .outputXPitch = pitch[Width],
            .outputYPitch = pitch[Height],
            .outputFeaturePitch = pitch[Channel],
            .outputOffsetX = shape.startPadding[X],
            .outputOffsetY = shape.startPadding[Y],
            .featureCount = input.size[Channel],
            .batchCount = input.size[Batch],
            .outputBatchPitch = pitch[Batch],
            .isChannelsLast = isChannelsLast};
}

ThreadGroups PaddingConstants::Groups() const {
    return {base::DivideUp(OutputElements(), ConvPassGroupWidth)};
}

MaskConstants MaskConstants::Of(const ConvolutionShape& shape, u32 paddedWidth, u32 paddedHeight) {
    const u32 rowStart = paddedWidth + shape.startPadding[Y];
    return {.size = paddedWidth + paddedHeight,
            .columnStart = shape.startPadding[X],
            .columnEnd = shape.startPadding[X] + shape.input.size[Width],
            .rowStart = rowStart,
            .rowEnd = rowStart + shape.input.size[Height]};
}

ThreadGroups MaskConstants::Groups() const {
    return {base::DivideUp(size, ConvPassGroupWidth)};
}

bool IsMaskWorthwhile(const ConvolutionShape& shape) {
    constexpr u32 SmallImage = 32;
    return shape.ShrinksImageBy(0) && shape.input.size[Height] > SmallImage &&
           shape.input.size[Width] > SmallImage;
}

ExpandToColumnsConstants ExpandToColumnsConstants::Of(const ConvolutionShape& shape) {
    return {.inputFeatures = shape.input.size[Channel],
            .inputHeight = shape.input.size[Height],
            .inputWidth = shape.input.size[Width],
            .filterHeight = shape.filter.size[Height],
            .filterWidth = shape.filter.size[Width],
            .startPadding = shape.startPadding,
            .stride = shape.stride,
            .dilation = shape.dilation,
            .outputFeatures = shape.output.size[Channel],
            .outputHeight = shape.output.size[Height],
            .outputWidth = shape.output.size[Width]};
}

u64 ExpandToColumnsConstants::OutputElements() const {
    return u64{inputFeatures} * filterHeight * filterWidth * outputHeight * outputWidth;
}

ThreadGroups ExpandToColumnsConstants::Groups() const {
    return {base::DivideUp(inputFeatures * outputHeight * outputWidth, ConvPassGroupWidth)};
}

WinogradParamRootConstants WinogradParamRootConstants::Of(const ConvolutionShape& shape) {
    return {.inputDepth = base::AlignUp(shape.input.size[Channel], 4),
            .outputDepth = shape.output.size[Channel],
            .outputWidth = shape.output.size[Width],
            .inputFeatureSlice = shape.input.size[Channel],
            .outputFeatureSlice = shape.output.size[Batch]};
}

}  // namespace BRIVO

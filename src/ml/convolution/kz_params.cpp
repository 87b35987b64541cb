#include "ml/convolution/kz_params.h"

#include "base/bytes.h"

namespace BRIVO {

namespace {

using namespace Axis;

struct KzBlock {
    u32 width;
    bool takesTwoRows;  // if the image has an even number of rows
};

KzBlock BlockFor1x1(const ConvolutionShape& shape, u32 ocBlock) {
    const u32 width = shape.input.size[Width];
    return {width < 8 ? width : width < 32 ? 16 : 32, ocBlock == 16};
}

KzBlock BlockFor3x3(const ConvolutionShape& shape) {
    const auto [images, channels, height, width] = shape.input.size;
    const bool takesTwoRows = (height + width <= 450 && shape.output.size[Channel] < 144) || channels > 64;
    if (width % 16 == 0) return {16, takesTwoRows};
    if (width % 15 == 0) return {15, takesTwoRows};
    if (width % 8 == 0) return {8, true};
    return {16, takesTwoRows};
}

}  // namespace

KzConvolutionParams KzConvolutionParamsOf(const ConvolutionShape& shape) {
    constexpr u32 LargestChunk = 8, Border = 2;
    const ConvDimensions &input = shape.input.size, &output = shape.output.size;
    const u32 ocBlock = output[Channel] % 32 == 0 ? 32 : 16;
    const auto [width, takesTwoRows] =
        shape.HasSquareFilter(1) ? BlockFor1x1(shape, ocBlock) : BlockFor3x3(shape);
    const u32 height = takesTwoRows && input[Height] % 2 == 0 ? 2 : 1;
    return {.ocBlock = ocBlock,
            .channelBlocks = base::DivideUp(output[Channel], ocBlock),
            .blockWidth = width,
            .blockHeight = height,
            .blockWidthChunk = std::min(input[Width], LargestChunk),
            .blockWidthLeftover = output[Width] % width,
            .maskWidth = base::DivideUp(input[Width], width) * width + Border,
            .maskHeight = input[Height] + Border,
            .groups = {base::DivideUp(output[Width], width), output[Height] / height, output[Batch]}};
}

}  // namespace BRIVO

#include "ml/convolution/blocking.h"

#include "base/bytes.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace Spatial;

// If possible, a row of the block reads as many input pixels as a sub-group has work-items.
BfyxDispatch ChooseOutputBlock(const ConvolutionShape& shape) {
    constexpr u32 Row = BfyxDispatch::SubGroupSize, LargeFilter = 5;
    if (shape.stride == ConvAxes{2, 2}) return {5, 4, 4};
    if (shape.stride != ConvAxes{1, 1}) return {4, 3, 5};
    if (shape.HasSquareFilter(1)) return {Row, 1, 4};
    if (WindowReach(shape, X) < Row) return {shape.output.size[Width], 1, 4};
    if (shape.filter.size[Width] < LargeFilter && shape.filter.size[Height] < LargeFilter)
        return {Row + 1 - shape.filter.size[Width], 2, 4};
    return {4, 3, 4};
}

}  // namespace

BfyxDispatch ComputeBfyxDispatch(const ConvolutionShape& shape) {
    constexpr u32 SubGroup = BfyxDispatch::SubGroupSize;
    BfyxDispatch blocking = ChooseOutputBlock(shape);

    ConvolutionShape block = shape;
    block.output.size[Width] = blocking.outputBlockWidth;
    block.output.size[Height] = blocking.outputBlockHeight;
    const u64 readAtOnce = shape.IsHalf() ? 16 : 8;
    blocking.inputBlockWidth = std::max<u64>(SubGroup, base::AlignUp(WindowReach(block, X), readAtOnce));
    blocking.inputBlockArraySize = base::DivideUp(WindowReach(block, Y) * blocking.inputBlockWidth, SubGroup);

    const ConvDimensions& output = shape.output.size;
    const u32 slices = base::DivideUp(output[Channel], SubGroup);
    blocking.leftovers = slices * SubGroup - output[Channel];
    blocking.groups = {base::DivideUp(output[Width], blocking.outputBlockWidth),
                       base::DivideUp(output[Height], blocking.outputBlockHeight), output[Batch] * slices};
    return blocking;
}

GemmLikeDispatch ComputeGemmLikeDispatch(const ConvolutionShape& shape) {
    constexpr u32 Channels = GemmLikeDispatch::ChannelsPerItem;
    const ConvDimensions& output = shape.output.size;
    const u32 subGroupSize = shape.IsHalf() ? 16 : 8, pixelsPerItem = shape.IsHalf() ? 1 : 2;
    const u32 items = base::DivideUp(output[Height] * output[Width], pixelsPerItem);
    return {.subGroupSize = subGroupSize,
            .pixelsPerItem = pixelsPerItem,
            .alignedChannels = base::AlignUp(output[Channel], Channels),
            .hasLeftovers = items % subGroupSize != 0,
            .groups = {base::DivideUp(output[Channel], Channels), base::DivideUp(items, subGroupSize),
                       output[Batch]}};
}

ThreadGroups WinogradGroups(const ConvolutionShape& shape, u32 tileHeight) {
    const ConvDimensions& output = shape.output.size;
    return {base::DivideUp(output[Width], WinogradBlocking::TileWidth),
            base::DivideUp(output[Height], tileHeight),
            base::DivideUp(output[Channel] * output[Batch], WinogradBlocking::TileChannels)};
}

bool IsWinogradWorthwhile(u64 inputChannels, u64 outputChannels, u64 height, u64 width) {
    constexpr u64 LargestRatio = 4, ManyChannels = 64, SmallestImage = 14;
    // The limit for each side of the transformed filter. One side has 8 values for each input channel, the
    // other 3 for each output channel.
    constexpr u64 LargestSide = 16384;
    if (inputChannels > LargestSide / 8 || outputChannels > LargestSide / 3 / 8 * 8) return false;
    const auto [fewer, more] = std::minmax(inputChannels, outputChannels);
    return more < fewer * LargestRatio && std::max(height, width) >= SmallestImage &&
           (height == width || fewer > ManyChannels);
}

}  // namespace BRIVO

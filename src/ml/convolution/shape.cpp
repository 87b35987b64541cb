#include "ml/convolution/shape.h"

#include <limits>

namespace BRIVO {

u64 WindowRoom(const ConvolutionShape& shape, std::size_t axis) {
    const std::size_t dimension = DimensionOfSpatialAxis(axis);
    return u64{shape.filter.size[dimension]} * shape.dilation[axis] +
           u64{shape.output.size[dimension] - 1} * shape.stride[axis];
}

u64 WindowReach(const ConvolutionShape& shape, std::size_t axis) {
    return WindowRoom(shape, axis) - shape.dilation[axis] + 1;
}

bool DoWindowsFitInput(const ConvolutionShape& shape, const ConvAxes& planeRoom) {
    const auto fits = [&](std::size_t axis) {
        const u32 side = shape.input.size[DimensionOfSpatialAxis(axis)];
        const u64 room = WindowRoom(shape, axis);
        return WindowReach(shape, axis) <= side && (room == side || room <= planeRoom[axis]);
    };
    return !shape.IsPadded() && fits(Spatial::X) && fits(Spatial::Y);
}

u64 PaddedSide(const ConvolutionShape& shape, std::size_t axis) {
    const u64 side = shape.input.size[DimensionOfSpatialAxis(axis)];
    return std::max(side + shape.startPadding[axis] + shape.endPadding[axis], WindowRoom(shape, axis));
}

u64 PaddedInputElements(const ConvolutionShape& shape) {
    u64 count = u64{shape.input.size[Axis::Batch]} * shape.input.size[Axis::Channel];
    for (const std::size_t axis : {Spatial::Y, Spatial::X}) {
        if (__builtin_mul_overflow(count, PaddedSide(shape, axis), &count))
            return std::numeric_limits<u64>::max();
    }
    return count;
}

ConvTensor PaddedInputOf(const ConvolutionShape& shape, bool isChannelsLast) {
    const u32 channels = shape.input.size[Axis::Channel];
    const auto height = static_cast<u32>(PaddedSide(shape, Spatial::Y));
    const auto width = static_cast<u32>(PaddedSide(shape, Spatial::X));
    const u32 image = channels * height * width;
    if (isChannelsLast) return {shape.input.size, {image, 1, width * channels, channels}};
    return {shape.input.size, {image, height * width, width, 1}};
}

}  // namespace BRIVO

#pragma once

#include "ml/tensor.h"

// The sizes and attributes of a convolution, in the 32-bit integers that kernels use.

namespace BRIVO {

using ConvDimensions = std::array<u32, OperatorDimensions>;  // indexed by Axis
using ConvAxes = std::array<u32, 2>;                         // indexed by Spatial

// A filter has its output channels in the place of the batch.
struct ConvTensor {
    ConvDimensions size;
    ConvDimensions stride;

    // Takes anything that has `Size` and `Stride`.
    template <class Tensor>
    static ConvTensor Of(const Tensor& tensor) {
        ConvTensor narrow;
        for (std::size_t i = 0; i < OperatorDimensions; ++i) {
            narrow.size[i] = static_cast<u32>(tensor.Size[i]);
            narrow.stride[i] = static_cast<u32>(tensor.Stride[i]);
        }
        return narrow;
    }
};

// Takes an attribute that has a value for each spatial axis, y first.
template <class Values>
ConvAxes ConvAxesOf(const Values& values) {
    return {static_cast<u32>(values[Spatial::Y]), static_cast<u32>(values[Spatial::X])};
}

struct ConvolutionShape {
    TensorDataType type;
    ConvTensor input;
    ConvTensor filter;
    ConvTensor output;
    ConvAxes stride;
    ConvAxes dilation;
    ConvAxes startPadding;
    ConvAxes endPadding;

    bool IsHalf() const { return type == TensorDataType::Float16; }
    bool IsPadded() const { return startPadding != ConvAxes{} || endPadding != ConvAxes{}; }
    bool HasSquareFilter(u32 side) const {
        return filter.size[Axis::Height] == side && filter.size[Axis::Width] == side;
    }
    // Whether the windows have no holes and move by one pixel.
    bool IsDense() const { return stride == ConvAxes{1, 1} && dilation == ConvAxes{1, 1}; }
    // Whether the output is smaller than the input by `border` pixels in height and in width.
    bool ShrinksImageBy(u32 border) const {
        return output.size[Axis::Height] + border == input.size[Axis::Height] &&
               output.size[Axis::Width] + border == input.size[Axis::Width];
    }
    bool IsPointwise() const { return HasSquareFilter(1) && IsDense() && ShrinksImageBy(0); }
};

constexpr std::size_t DimensionOfSpatialAxis(std::size_t axis) {
    return Axis::Height + axis;
}

// The number of pixels along the axis from the start of the first window to the end of the last one.
u64 WindowReach(const ConvolutionShape& shape, std::size_t axis);
// `WindowReach`, plus the holes after the last pixel of a dilated window.
u64 WindowRoom(const ConvolutionShape& shape, std::size_t axis);

// Whether the windows can read the input itself instead of a padded copy. `planeRoom` is the distance in
// memory between two planes, in rows, and between two rows, in columns. The holes at the end of a dilated
// window may lie in the gaps between rows or planes; the pixels that it reads may not.
bool DoWindowsFitInput(const ConvolutionShape& shape, const ConvAxes& planeRoom);

// The height or width of the padded copy of the input: the input with its padding, and more if the windows
// reach further.
u64 PaddedSide(const ConvolutionShape& shape, std::size_t axis);
// The number of elements in the padded copy, or the largest u64 if there are more.
u64 PaddedInputElements(const ConvolutionShape& shape);
// Describes the padded copy. It has the input's sizes: only the strides include the padding.
ConvTensor PaddedInputOf(const ConvolutionShape& shape, bool isChannelsLast);

}  // namespace BRIVO

#include "ml/convolution/suitability.h"

#include "ml/convolution/blocking.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace Spatial;

bool HasSquareFilter(const ConvolutionQueryDesc& convolution, u64 side) {
    return convolution.FilterDesc.Size[Height] == side && convolution.FilterDesc.Size[Width] == side;
}

// Whether there is only one group, and the windows have no holes and move by one pixel.
bool IsDense(const ConvolutionAttributes& attributes) {
    return attributes.GroupCount == 1 && attributes.Stride[Y] == 1 && attributes.Stride[X] == 1 &&
           attributes.Dilation[Y] == 1 && attributes.Dilation[X] == 1;
}

// On small images, other kernels are faster.
bool IsLargeEnoughForKz(const ConvolutionQueryDesc& convolution) {
    const PerDimension& size = convolution.InputDesc.Size;
    const auto isWithin = [&](u64 height, u64 width) {
        return size[Height] <= height && size[Width] <= width;
    };
    if (size[Batch] == 0) return true;
    if (size[Batch] > 1) {
        return !isWithin(256, 256) &&
               !(HasSquareFilter(convolution, 3) && IsConvPaddingZero(convolution.Attributes));
    }
    const bool hasFewChannels = size[Channel] <= 32 && convolution.OutputDesc.Size[Channel] <= 32;
    return !isWithin(56, 56) && !(hasFewChannels && isWithin(112, 160));
}

}  // namespace

bool SuitsWinograd(const ConvolutionQueryDesc& convolution) {
    constexpr u64 Block = WinogradBlocking::TileChannels;
    const auto& [input, filter, bias, output, attributes] = convolution;
    const u64 inputs = input.Size[Channel], outputs = output.Size[Channel];
    const bool isPadded = attributes.StartPadding[Y] != 0 || attributes.StartPadding[X] != 0 ||
                          attributes.EndPadding[Y] != 0 || attributes.EndPadding[X] != 0;
    if (attributes.Precision != TensorDataType::Float32 || !IsDense(attributes)) return false;
    if (!HasSquareFilter(convolution, 3) || !isPadded || inputs % Block != 0 || outputs % Block != 0)
        return false;
    if (attributes.Activation.IsPresent() && MapActivationToKernelCode(attributes.Activation.Code()) == 0)
        return false;
    return attributes.OutputPadding[Height] == 0 && attributes.OutputPadding[Width] == 0 &&
           IsWinogradWorthwhile(inputs, outputs, input.Size[Height], input.Size[Width]);
}

bool SuitsPlugin(const ConvolutionQueryDesc& convolution) {
    constexpr u64 LargeImage = 226;
    const PerDimension& size = convolution.InputDesc.Size;
    const bool isHalf = convolution.Attributes.Precision == TensorDataType::Float16;
    if (isHalf && size[Height] >= LargeImage && size[Width] >= LargeImage) return false;
    if (HasSquareFilter(convolution, 5) && convolution.Attributes.GroupCount == 1) return false;
    return !HasSquareFilter(convolution, 9);
}

bool SuitsKz(const ConvolutionQueryDesc& convolution) {
    constexpr u64 Block = 16;
    const auto& [input, filter, bias, output, attributes] = convolution;
    const bool isPointwise = HasSquareFilter(convolution, 1) && IsConvPaddingZero(attributes);
    return attributes.Precision == TensorDataType::Float16 && IsDense(attributes) &&
           filter.Flags != TensorFlags::None && input.Flags == TensorFlags::None &&
           output.Flags == TensorFlags::None && (isPointwise || HasSquareFilter(convolution, 3)) &&
           filter.Size[Batch] % Block == 0 && filter.Size[Channel] % Block == 0 &&
           (!attributes.Activation.IsPresent() || attributes.Activation.Code() == ActivationFunction::Relu) &&
           IsLargeEnoughForKz(convolution);
}

}  // namespace BRIVO

#include <limits>

#include "ml/convolution/record.h"

namespace BRIVO {

namespace {

using namespace Axis;
using enum TensorLayout;

bool ValidateConvolutionAttributes(const ConvolutionAttributes& attributes, const MlHardware& hardware) {
    if (attributes.Mode != ConvolutionMode::CrossCorrelation) return false;
    if (attributes.Direction != ConvolutionDirection::Forward || attributes.GroupCount == 0) return false;
    // Only the plug-in supports groups, and it has its own rules for activations.
    return attributes.GroupCount == 1 ? IsActivationSupported(attributes.Activation)
                                      : hardware.IsPluginPlatform();
}

// Checks rules that creation and the query share.
template <class Tensor>
bool IsSupportedAtAll(const ConvolutionDesc<Tensor>& convolution, const MlHardware& hardware) {
    return ValidateConvolutionAttributes(convolution.Attributes, hardware) &&
           HasUniformTensors(convolution) && !convolution.InputDesc.IsManaged() &&
           !convolution.OutputDesc.IsManaged() && !HasRefusedStrides(convolution.InputDesc) &&
           !AnyTensor(convolution.Tensors(), IsEmptyTensor) &&
           AllTensors(convolution.Tensors(), IsTensorAddressable);
}

bool HasKernelForLayouts(const ConvolutionCreateDesc& convolution, const MlHardware& hardware) {
    const TensorLayout input = GetTensorLayout(convolution.InputDesc);
    const TensorLayout filter = GetTensorLayout(convolution.FilterDesc);
    const TensorLayout output = GetTensorLayout(convolution.OutputDesc);
    const bool isHalf = convolution.Attributes.Precision == TensorDataType::Float16;
    if (output != Nchw && output != Nhwc) return false;
    if (input == Nchw) return true;
    if (input != Nhwc) return false;
    return hardware.IsModernFamily() ||
           (hardware.IsPluginPlatform() && !isHalf && output == Nhwc && (filter == Nchw || filter == Nhwc));
}

template <class Tensor>
bool DoChannelsAgree(const ConvolutionDesc<Tensor>& convolution) {
    const auto& [input, filter, bias, output, attributes] = convolution;
    const u64 groups = attributes.GroupCount, outputs = output.Size[Channel];
    return input.Size[Batch] == output.Size[Batch] && input.Size[Channel] % groups == 0 &&
           outputs % groups == 0 && filter.Size[Channel] == input.Size[Channel] / groups &&
           filter.Size[Batch] == outputs && (!bias.IsPresent() || bias.Size[Channel] == outputs);
}

// Whether the strides are final. A tensor in a query may have none yet.
bool HasFinalStrides(const MetaCommandQueryTensorDesc& tensor) {
    return TensorHasStrides(tensor);
}
bool HasFinalStrides(const MetaCommandTensorDesc&) {
    return true;
}

template <class Tensor>
bool HasOneValuePerChannel(const Tensor& bias) {
    return std::ranges::all_of(std::array{Batch, Height, Width}, [&](std::size_t axis) {
        return bias.Size[axis] == 1 || (bias.Stride[axis] == 0 && HasFinalStrides(bias));
    });
}

}  // namespace

bool FitsOwnKernels(const TensorShape& filter, const ConvolutionAttributes& attributes) {
    constexpr u64 LargestFilter = 16;
    const PerDimension& padding = attributes.OutputPadding;
    return filter.Size[Height] <= LargestFilter && filter.Size[Width] <= LargestFilter &&
           padding[Batch] == 0 && padding[Channel] == 0;
}

HRESULT ValidateConvolutionDesc(const ConvolutionCreateDesc& convolution, const MlHardware& hardware) {
    const bool isGrouped = convolution.Attributes.GroupCount > 1;
    return SupportedIf(IsSupportedAtAll(convolution, hardware) &&
                       HasKernelForLayouts(convolution, hardware) &&
                       (isGrouped ? GetTensorLayout(convolution.InputDesc) == Nhwc
                                  : FitsOwnKernels(convolution.FilterDesc, convolution.Attributes)));
}

template <class Tensor>
HRESULT CheckConvolutionSizes(const ConvolutionDesc<Tensor>& convolution) {
    constexpr u64 SpatialAxes = 2, Largest = std::numeric_limits<i32>::max();
    const ConvolutionAttributes& attributes = convolution.Attributes;
    if (attributes.DimensionCount != SpatialAxes) return DXGI_ERROR_UNSUPPORTED;
    if (!DoChannelsAgree(convolution)) return E_INVALIDARG;
    for (const std::size_t axis : {Spatial::Y, Spatial::X}) {
        const u64 stride = attributes.Stride[axis], dilation = attributes.Dilation[axis];
        const bool isAllPadding =
            attributes.OutputPadding[Height + axis] > convolution.OutputDesc.Size[Height + axis];
        if (stride == 0 || dilation == 0 || isAllPadding) return E_INVALIDARG;
        if (std::max({stride, dilation, attributes.StartPadding[axis], attributes.EndPadding[axis]}) >
            Largest)
            return DXGI_ERROR_UNSUPPORTED;
    }
    return SupportedIf((!convolution.BiasDesc.IsPresent() || HasOneValuePerChannel(convolution.BiasDesc)) &&
                       PaddedInputElements(ShapeOfConvolution(convolution)) <= Largest);
}
template HRESULT CheckConvolutionSizes(const ConvolutionCreateDesc&);

HRESULT ValidateConvolutionMetaCommand(const ConvolutionQueryDesc& convolution, const MlHardware& hardware) {
    if (!IsSupportedAtAll(convolution, hardware) ||
        !FitsOwnKernels(convolution.FilterDesc, convolution.Attributes))
        return DXGI_ERROR_UNSUPPORTED;
    return CheckConvolutionSizes(convolution);
}

}  // namespace BRIVO

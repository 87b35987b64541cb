#include "ml/convolution/description.h"

namespace BRIVO {

namespace {

using namespace Axis;
using enum TensorLayout;

bool ValidateConvolutionAttributes(const ConvolutionAttributes& attributes, const MlHardware& hardware) {
    if (attributes.Mode != ConvolutionMode::CrossCorrelation) return false;
    if (attributes.Direction != ConvolutionDirection::Forward || attributes.GroupCount == 0) return false;
    // Groups are the plug-in's, which has its own say on the activation.
    return attributes.GroupCount == 1 ? IsActivationSupported(attributes.Activation)
                                      : hardware.IsPluginFamily();
}

// The rules of both creation and the query.
template <class Tensor>
bool IsSupportedAtAll(const ConvolutionDesc<Tensor>& convolution, const MlHardware& hardware) {
    return ValidateConvolutionAttributes(convolution.Attributes, hardware) &&
           HasUniformTensors(convolution) && !convolution.InputDesc.IsManaged() &&
           !convolution.OutputDesc.IsManaged() && !HasRefusedStrides(convolution.InputDesc);
}

template <class Tensor>
bool FitsOwnKernels(const ConvolutionDesc<Tensor>& convolution) {
    constexpr u64 LargestFilter = 16;
    const PerDimension &filter = convolution.FilterDesc.Size, &padding = convolution.Attributes.OutputPadding;
    return filter[Height] <= LargestFilter && filter[Width] <= LargestFilter && padding[Spatial::Y] == 0 &&
           padding[Spatial::X] == 0;
}

bool HasKernelForLayouts(const ConvolutionCreateDesc& convolution, const MlHardware& hardware) {
    const TensorLayout input = GetTensorLayout(convolution.InputDesc);
    const TensorLayout filter = GetTensorLayout(convolution.FilterDesc);
    const TensorLayout output = GetTensorLayout(convolution.OutputDesc);
    const bool isHalf = convolution.Attributes.Precision == TensorDataType::Float16;
    if (output != Nchw && output != Nhwc) return false;
    if (input == Nchw) return output == Nchw || !isHalf;
    if (input != Nhwc) return false;
    return hardware.HasModernRenderCore() ||
           (hardware.IsPluginFamily() && !isHalf && output == Nhwc && (filter == Nchw || filter == Nhwc));
}

}  // namespace

HRESULT ValidateConvolutionDesc(const ConvolutionCreateDesc& convolution, const MlHardware& hardware) {
    const bool isGrouped = convolution.Attributes.GroupCount > 1;
    return SupportedIf(
        IsSupportedAtAll(convolution, hardware) && !AnyTensor(convolution.Tensors(), IsEmptyTensor) &&
        AllTensors(convolution.Tensors(), IsTensorAddressable) &&
        HasKernelForLayouts(convolution, hardware) &&
        (isGrouped ? GetTensorLayout(convolution.InputDesc) == Nhwc : FitsOwnKernels(convolution)));
}

HRESULT ValidateConvolutionMetaCommand(const ConvolutionQueryDesc& convolution, const MlHardware& hardware) {
    if (!IsSupportedAtAll(convolution, hardware)) return DXGI_ERROR_UNSUPPORTED;
    for (const u64 channels : {convolution.InputDesc.Size[Channel], convolution.OutputDesc.Size[Channel]}) {
        if (channels == 0 || channels % convolution.Attributes.GroupCount != 0) return E_INVALIDARG;
    }
    return SupportedIf(FitsOwnKernels(convolution));
}

}  // namespace BRIVO

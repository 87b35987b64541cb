#include "ml/mlss/selectable.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

bool IsCountable(const MetaCommandTensorDesc& tensor) {
    return IsTensorAddressable(tensor);
}

// In the catalogue's queries, a stride is no distance: it says whether the tensor repeats along the
// dimension.
bool IsCountable(MetaCommandQueryTensorDesc tensor) {
    tensor.Stride = {};
    return IsTensorAddressable(tensor);
}

// Refuses types that have no bit in `TypeBits`: without it, every kernel would seem to support them.
template <class Tensor>
bool HasUsableTensors(const TensorList<Tensor, Operand::Count>& tensors) {
    return AllTensors(tensors, [](const Tensor& tensor) {
        return IsFourDimensional(tensor) && IsCountable(tensor) && !IsEmptyTensor(tensor) &&
               DataTypeBit(tensor.DataType) != 0;
    });
}

bool CheckConvolutionAttributes(const ConvolutionAttributes& attributes) {
    constexpr u64 SpatialDimensions = 2;
    return IsActivationSupported(attributes.Activation) &&
           attributes.Mode == ConvolutionMode::CrossCorrelation &&
           attributes.DimensionCount == SpatialDimensions && attributes.GroupCount != 0;
}

template <class Tensor>
bool IsSelectable(const ConvolutionDesc<Tensor>& convolution) {
    const auto isPlain = [](const Tensor& image) {
        return image.Flags == TensorFlags::None && !HasRefusedStrides(image);
    };
    return CheckConvolutionAttributes(convolution.Attributes) && HasUsableTensors(convolution.Tensors()) &&
           isPlain(convolution.InputDesc) && isPlain(convolution.OutputDesc) &&
           FitsOwnKernels(convolution.FilterDesc, convolution.Attributes);
}

template <class Tensor>
bool IsSelectable(const GemmDesc<Tensor>& gemm) {
    return AreAttributesSupported(gemm.Attributes) && HasUsableTensors(gemm.Tensors()) &&
           gemm.OutputDesc.Flags != TensorFlags::Static && !gemm.OutputDesc.IsManaged() &&
           !HasRefusedStrides(gemm.ADesc) && !HasRefusedStrides(gemm.BDesc) &&
           !HasRefusedStrides(gemm.OutputDesc);
}

}  // namespace

bool IsConvolutionDescSelectable(const ConvolutionCreateDesc& convolution) {
    return IsSelectable(convolution) && !Failed(CheckConvolutionSizes(convolution));
}

bool IsConvolutionQuerySelectable(const ConvolutionQueryDesc& convolution) {
    return IsSelectable(convolution);
}

bool IsGemmDescSelectable(const GemmCreateDesc& gemm) {
    return IsSelectable(gemm);
}

bool IsGemmQuerySelectable(const GemmQueryDesc& gemm) {
    return IsSelectable(gemm);
}

// Kernels take a pitch for the rows, and none for the elements in a row.
bool CanKernelsRead(const MlssGemmDesc& gemm) {
    const auto hasGaps = [](const TensorShape& tensor) { return tensor.Stride[Width] > 1; };
    return !hasGaps(gemm.ADesc) && !hasGaps(gemm.BDesc) && !hasGaps(gemm.OutputDesc) &&
           !(hasGaps(gemm.CDesc) && gemm.CDesc.Size[Width] > 1) && DoSizesAgree(gemm);
}

}  // namespace BRIVO::MLSS

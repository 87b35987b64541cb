#include "ml/mlss/descriptions.h"

#include <ranges>

#include "ml/convolution/record.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

// A tensor that fits both orders counts as NCHW.
TensorLayout LayoutOf(TensorClass tensorClass) {
    if (tensorClass.LayoutClass & LayoutBits::Nchw) return TensorLayout::Nchw;
    return tensorClass.LayoutClass & LayoutBits::Nhwc ? TensorLayout::Nhwc : TensorLayout::Other;
}

TensorClass NormalizeTensor(TensorShape& tensor) {
    if (tensor.Flags != TensorFlags::None) tensor.Flags = TensorFlags::Static;
    TensorClass tensorClass = ClassifyTensorDesc(tensor);
    const TensorLayout layout = LayoutOf(tensorClass);
    if (layout != TensorLayout::Other) CompleteStrides(tensor, layout);
    tensorClass.LayoutClass = LayoutBit(layout);
    return tensorClass;
}

TensorClass NormalizeTensor(MetaCommandOptionalTensorDesc& tensor) {
    if (tensor.IsPresent()) return NormalizeTensor(static_cast<TensorShape&>(tensor));
    tensor = {{}, 1};
    return {};
}

void ConvertActivationDesc(MetaCommandOptionalActivation& activation) {
    constexpr auto None = static_cast<u64>(ActivationFunction::None);
    if (activation.Function > None) activation.Function = None;
}

bool DoWindowsFit(const ConvolutionShape& shape, TensorLayout layout) {
    if (layout == TensorLayout::Other) return !shape.IsPadded();
    const ConvDimensions& stride = shape.input.stride;
    if (layout == TensorLayout::Nchw)
        return DoWindowsFitInput(shape, {stride[Channel] / stride[Height], stride[Height]});
    return DoWindowsFitInput(shape, {stride[Batch] / stride[Height], stride[Height] / stride[Width]});
}

void ComputePaddedInput(MlssConvolutionDesc& convolution) {
    const ConvolutionShape& shape = convolution.Shape;
    const TensorClass input = convolution.Classes[Operand::Input];
    const TensorLayout layout = LayoutOf(input);
    convolution.PaddingNeeded = input.MissingStrideMask != 0 || !DoWindowsFit(shape, layout);
    convolution.PaddedInputDesc = convolution.PaddingNeeded && layout != TensorLayout::Other
                                      ? PaddedInputOf(shape, layout == TensorLayout::Nhwc)
                                      : shape.input;
}

bool IsPackedNchw(const MlssConvolutionDesc& convolution, u32 operand) {
    const TensorClass tensorClass = convolution.Classes[operand];
    return tensorClass.LayoutClass == LayoutBits::Nchw &&
           CheckMlssTensorLayout(*convolution.Tensors()[operand], tensorClass);
}

}  // namespace

u8 DataTypeBit(TensorDataType type) {
    constexpr u8 Bits[] = {TypeBits::Float32, TypeBits::Float16, TypeBits::Uint32, TypeBits::Int32, 0, 0,
                           TypeBits::Uint8,   TypeBits::Int8};
    return static_cast<u64>(type) < std::size(Bits) ? Bits[static_cast<u64>(type)] : 0;
}

u8 LayoutBit(TensorLayout layout) {
    if (layout == TensorLayout::Nchw) return LayoutBits::Nchw;
    return layout == TensorLayout::Nhwc ? LayoutBits::Nhwc : LayoutBits::Other;
}

u8 DimensionBit(const TensorShape& tensor, std::size_t dimension) {
    const bool skipsZ = IsFourDimensional(tensor) && dimension >= Height;
    return static_cast<u8>(1 << (dimension + skipsZ));
}

u8 ClassifyTensorLayout(const TensorShape& tensor) {
    if (!TensorHasStrides(tensor) && !IsTensorBroadcasted(tensor)) return LayoutBits::Any;
    u8 layouts = 0;
    for (const TensorLayout layout : {TensorLayout::Nchw, TensorLayout::Nhwc}) {
        if (HasDescendingStrides(tensor, layout)) layouts |= LayoutBit(layout);
    }
    return layouts != 0 ? layouts : LayoutBits::Other;
}

TensorClass ClassifyTensorDesc(const TensorShape& tensor) {
    u8 missing = 0;
    for (std::size_t i = 0; i < tensor.Dimensions(); ++i) {
        if (tensor.Size[i] != 1 && tensor.Stride[i] == 0) missing |= DimensionBit(tensor, i);
    }
    return {ClassifyTensorLayout(tensor), missing};
}

bool CheckMlssTensorLayout(const TensorShape& tensor, TensorClass tensorClass) {
    const TensorLayout layout = LayoutOf(tensorClass);
    if (layout == TensorLayout::Other) return true;
    u64 packed = 1;
    for (const u8 dimension : DimensionOrder(tensor, layout) | std::views::reverse) {
        if (tensor.Stride[dimension] != packed) return false;
        packed *= tensor.Size[dimension];
    }
    return true;
}

MlssGemmDesc NormalizeGemmDesc(const GemmCreateDesc& original) {
    MlssGemmDesc gemm{original};
    gemm.Classes = {NormalizeTensor(gemm.ADesc), NormalizeTensor(gemm.BDesc), NormalizeTensor(gemm.CDesc),
                    NormalizeTensor(gemm.OutputDesc)};
    if (!gemm.TransposesA()) gemm.Attributes.ATransform = MatrixTransform::None;
    if (!gemm.TransposesB()) gemm.Attributes.BTransform = MatrixTransform::None;
    ConvertActivationDesc(gemm.Attributes.Activation);
    FoldGemmVectorTranspose(gemm);
    return gemm;
}

MlssConvolutionDesc NormalizeConvolutionDesc(const ConvolutionCreateDesc& original) {
    MlssConvolutionDesc convolution{original};
    convolution.Classes = {NormalizeTensor(convolution.InputDesc), NormalizeTensor(convolution.FilterDesc),
                           NormalizeTensor(convolution.BiasDesc), NormalizeTensor(convolution.OutputDesc)};
    ConvolutionAttributes& attributes = convolution.Attributes;
    if (attributes.Direction != ConvolutionDirection::Backward)
        attributes.Direction = ConvolutionDirection::Forward;
    ConvertActivationDesc(attributes.Activation);
    convolution.Shape = ShapeOfConvolution(convolution);
    ComputePaddedInput(convolution);

    convolution.GemmCompatible =
        HasGemmAttributes(convolution.InputDesc, attributes) && IsPackedNchw(convolution, Operand::Input) &&
        IsPackedNchw(convolution, Operand::Filter) && IsPackedNchw(convolution, Operand::Output);
    convolution.Pointwise =
        convolution.GemmCompatible && !convolution.PaddingNeeded && convolution.Shape.IsPointwise();
    return convolution;
}

MlssGemmDesc MakeImplicitGemmDesc(const MlssConvolutionDesc& convolution) {
    GemmCreateDesc gemm = BuildGemmDescFromConvDesc(convolution);
    gemm.BDesc.PhysicalSizeInElements = TensorMaxExtent(gemm.BDesc);
    gemm.Attributes.Precision = convolution.Attributes.Precision;
    return NormalizeGemmDesc(gemm);
}

bool HasGemmAttributes(const TensorShape& input, const ConvolutionAttributes& attributes) {
    return input.Size[Batch] == 1 && attributes.GroupCount == 1 &&
           attributes.Mode == ConvolutionMode::CrossCorrelation &&
           attributes.Direction == ConvolutionDirection::Forward && attributes.Stride[Spatial::Y] == 1 &&
           attributes.Stride[Spatial::X] == 1 && HasNoOutputPadding(attributes);
}

}  // namespace BRIVO::MLSS

#include "ml/convolution/description.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace parameter;

constexpr ParameterField Attributes[] = {Integer("Mode"),
                                         Integer("Direction"),
                                         Integer("Precision"),
                                         Integer("Stride", 3),
                                         Integer("Dilation", 3),
                                         Integer("StartPadding", 3),
                                         Integer("EndPadding", 3),
                                         Integer("DimensionCount"),
                                         Integer("OutputPadding", 5),
                                         Integer("GroupCount"),
                                         Record("Activation", OptionalActivationFields),
                                         Integer("BindFlags")};
constexpr ParameterField Creation[] = {Record("InputDesc", TensorFields), Record("FilterDesc", TensorFields),
                                       Record("BiasDesc", OptionalTensorFields),
                                       Record("OutputDesc", TensorFields), Record("Attributes", Attributes)};
constexpr ParameterField LegacyCreation[] = {Record("DescIn", LegacyTensorFields),
                                             Record("DescFilter", LegacyTensorFields),
                                             Record("DescBias", OptionalLegacyTensorFields),
                                             Record("DescOut", LegacyTensorFields), Inline(Attributes)};
constexpr ParameterField Initialization[] = {InOut("InputResource"), InOut("FilterResource"),
                                             InOut("BiasResource"), Persistent, Temporary};
constexpr ParameterField Execution[] = {In("InputResource"),   In("FilterResource"), In("BiasResource"),
                                        Out("OutputResource"), Persistent,           Temporary};

ConvolutionCreateDesc ConvertLegacyConvDesc(const LegacyConvolutionCreateDesc& legacy) {
    ConvolutionCreateDesc convolution{ConvertLegacyTensorDesc(legacy.InputDesc),
                                      ConvertLegacyTensorDesc(legacy.FilterDesc),
                                      ConvertLegacyOptionalTensorDesc(legacy.BiasDesc),
                                      ConvertLegacyTensorDesc(legacy.OutputDesc), legacy.Attributes};
    // Operators of the first GUID get no tensors at initialization: the first execution prepares the filter,
    // and the bias is read from the application's own buffer. Both remain constant, as the plug-in requires.
    if (convolution.FilterDesc.IsManaged()) convolution.FilterDesc.Flags = TensorFlags::Static;
    if (convolution.BiasDesc.IsManaged()) convolution.BiasDesc.Flags = TensorFlags::Static;
    return convolution;
}

bool CheckConvStrideAlignment(const ConvolutionCreateDesc& convolution) {
    return AllTensors(convolution.Tensors(), IsTensorStrideAligned);
}

// Describes the memory of `source` as a packed matrix for each image.
MetaCommandTensorDesc AsMatrices(const MetaCommandTensorDesc& source, u64 images, u64 rows, u64 columns) {
    MetaCommandTensorDesc matrices = source;
    matrices.Size = {1, images, rows, columns};
    matrices.Stride = {images * rows * columns, rows * columns, columns, 1};
    matrices.StrideAlignment = {1, 1, 1, 1};
    return matrices;
}

}  // namespace

constinit const OperatorParameters ConvolutionParameters{Creation, Initialization, Execution};
constinit const OperatorParameters LegacyConvolutionParameters{LegacyCreation, OnlyPersistent, Execution};

ConvolutionCreateDesc ImportConvolutionDesc(const CreationRequest& request) {
    ConvolutionCreateDesc convolution =
        request.isLegacy ? ConvertLegacyConvDesc(request.Read<LegacyConvolutionCreateDesc>())
                         : request.Read<ConvolutionCreateDesc>();
    RefuseUnless(CheckConvStrideAlignment(convolution));
    ThrowIfFailed(ValidateConvolutionDesc(convolution, request.hardware));
    FillAllPackedStrides(convolution);
    return convolution;
}

bool IsConvPaddingZero(const ConvolutionAttributes& attributes) {
    for (u64 i = 0; i < std::min<u64>(attributes.DimensionCount, attributes.StartPadding.size()); ++i) {
        if (attributes.StartPadding[i] != 0 || attributes.EndPadding[i] != 0) return false;
    }
    return true;
}

bool HasNoOutputPadding(const ConvolutionAttributes& attributes) {
    const std::span padding(attributes.OutputPadding.data(), OperatorDimensions);
    return std::ranges::all_of(padding, [](u64 cells) { return cells == 0; });
}

bool IsConvTensorGemmCompatible(const TensorShape& tensor) {
    const TensorLayout layout = GetTensorLayout(tensor);
    if (layout != TensorLayout::Nchw && layout != TensorLayout::Nhwc) return false;
    const std::size_t innermost = tensor.Dimensions() - 1;
    const auto extent = [&](std::size_t dimension) {
        return tensor.Size[dimension] * tensor.Stride[dimension];
    };
    if (layout == TensorLayout::Nchw) {
        for (std::size_t i = 0; i < innermost; ++i) {
            if (tensor.Stride[i] != extent(i + 1)) return false;
        }
        return tensor.Stride[innermost] == 1;
    }
    constexpr std::size_t FirstSpatial = 2;
    for (std::size_t i = FirstSpatial; i < innermost; ++i) {
        if (tensor.Stride[i] > extent(i + 1)) return false;
    }
    return tensor.Stride[Channel] == 1 && tensor.Stride[innermost] <= tensor.Size[Channel] &&
           tensor.Stride[Batch] <= extent(FirstSpatial);
}

bool IsConvTensorPacked(const TensorShape& tensor) {
    return IsConvTensorGemmCompatible(tensor) && TensorSpanInElements(tensor) == TensorElementCount(tensor);
}

GemmCreateDesc BuildGemmDescFromConvDesc(const ConvolutionCreateDesc& convolution) {
    const auto& [input, filter, bias, output, attributes] = convolution;
    GemmCreateDesc gemm{};
    if (IsNchw(filter)) {
        const u64 images = input.Size[Batch], filters = filter.Size[Batch];
        const u64 window = filter.Size[Channel] * filter.Size[Height] * filter.Size[Width];
        const u64 pixels = output.Size[Height] * output.Size[Width];
        gemm.ADesc = AsMatrices(filter, images, filters, window);
        gemm.BDesc = AsMatrices(input, images, window, pixels);
        gemm.OutputDesc = AsMatrices(output, images, filters, pixels);
    }
    gemm.CDesc.IsNull = 1;
    if (bias.IsPresent()) {
        // C has one value for each row.
        gemm.CDesc = bias;
        gemm.CDesc.Size = gemm.OutputDesc.Size;
        gemm.CDesc.Stride = {0, 0, bias.Stride[Channel], 0};
        gemm.CDesc.StrideAlignment = {1, 1, 1, 1};
    }
    gemm.Attributes = {
        .Precision = IsFloatingPoint(attributes.Precision) ? attributes.Precision : TensorDataType::Float32,
        .Alpha = 1,
        .Beta = 1,
        .Activation = attributes.Activation,
        .BindFlags = attributes.BindFlags};
    return gemm;
}

}  // namespace BRIVO

#include "ml/mlss/requirement.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

// The two operators number their precisions differently.
constexpr u8 ConvolutionPrecisionBits[] = {1, 2, 4, 8, 16};
constexpr u8 GemmPrecisionBits[] = {1, 2, 8, 16, 32, 64};

u32 PrecisionBit(std::span<const u8> bits, TensorDataType precision) {
    return static_cast<u64>(precision) < bits.size() ? bits[static_cast<u64>(precision)] : 0;
}

constexpr u32 If(bool condition, u32 bits) {
    return condition ? bits : 0;
}

// The precision in which a kernel computes with tensors of a type.
u32 PairedPrecisionBit(u8 type) {
    constexpr std::pair<u8, u8> Pairs[] = {{TypeBits::Float32, 1}, {TypeBits::Float16, 2},
                                           {TypeBits::Uint32, 8},  {TypeBits::Int32, 16},
                                           {TypeBits::Uint8, 32},  {TypeBits::Int8, 64}};
    const auto* pair = std::ranges::find(Pairs, type, &std::pair<u8, u8>::first);
    return pair != std::end(Pairs) ? pair->second : 0;
}

template <class Description>
bool HasMixedTypes(const Description& description, u32 precisionBit) {
    const TensorDataType type = description.Tensors()[Operand::Input]->DataType;
    return precisionBit != PairedPrecisionBit(DataTypeBit(type)) ||
           AnyTensor(description.Tensors(), [&](const TensorShape& each) { return each.DataType != type; });
}

template <class Tensor>
u32 FeaturesOf(const ConvolutionDesc<Tensor>& convolution) {
    using Feature = ConvolutionFeature;
    const ConvolutionAttributes& attributes = convolution.Attributes;
    const u32 precision = PrecisionBit(ConvolutionPrecisionBits, attributes.Precision);
    u32 features = If(attributes.Mode == ConvolutionMode::Convolution, Feature::Convolution) |
                   If(attributes.Mode == ConvolutionMode::CrossCorrelation, Feature::CrossCorrelation) |
                   If(attributes.Direction == ConvolutionDirection::Forward, Feature::Forward) |
                   If(attributes.Direction == ConvolutionDirection::Backward, Feature::Backward) |
                   If(!HasNoOutputPadding(attributes), Feature::OutputPadding) |
                   If(attributes.GroupCount > 1, Feature::Groups) |
                   If(HasMixedTypes(convolution, precision), Feature::MixedTypes) |
                   precision * Feature::Float32;
    for (const std::size_t axis : {Spatial::Y, Spatial::X}) {
        const u32 asX = If(attributes.Stride[axis] > 1, Feature::StrideX) |
                        If(attributes.Dilation[axis] > 1, Feature::DilationX) |
                        If(attributes.StartPadding[axis] > 0, Feature::StartPaddingX) |
                        If(attributes.EndPadding[axis] > 0, Feature::EndPaddingX);
        features |= asX << (Spatial::X - axis);
    }
    return features;
}

template <class Tensor>
u32 FeaturesOf(const GemmDesc<Tensor>& gemm) {
    using Feature = GemmFeature;
    const u32 precision = PrecisionBit(GemmPrecisionBits, gemm.Attributes.Precision);
    return If(gemm.TransposesA(), Feature::TransposedA) | If(gemm.TransposesB(), Feature::TransposedB) |
           If(!gemm.TransposesA() || !gemm.TransposesB(), Feature::NotBothTransposed) |
           If(HasMixedTypes(gemm, precision), Feature::MixedTypes) |
           If(gemm.IsMatrixA() && gemm.IsMatrixB(), Feature::TwoMatrices) |
           If(gemm.ADesc.Size[Batch] > 1 || gemm.ADesc.Size[Channel] > 1, Feature::Batches) |
           precision * Feature::Float32;
}

template <class Description>
MlssRequirement RequirementOfDescription(const Description& description) {
    MlssRequirement requirement{.features = FeaturesOf(description)};
    for (u32 i = 0; i < Operand::Count; ++i) {
        const TensorShape* tensor = description.Tensors()[i];
        requirement.missingStrides[i] = description.Classes[i].MissingStrideMask;
        requirement.layouts[i] = description.Classes[i].LayoutClass;
        requirement.dataTypes[i] = tensor != nullptr ? DataTypeBit(tensor->DataType) : 0;
    }
    return requirement;
}

// In a query the lowest bit of a stride says that the tensor repeats along that dimension.
bool Repeats(const TensorShape& tensor, std::size_t dimension) {
    return base::Bit(tensor.Stride[dimension], 0);
}

template <class Description>
MlssRequirement RequirementOfQuery(const Description& description) {
    MlssRequirement requirement{.features = FeaturesOf(description)};
    for (u32 i = 0; i < Operand::Count; ++i) {
        const TensorShape* tensor = description.Tensors()[i];
        if (tensor == nullptr) continue;
        requirement.dataTypes[i] = DataTypeBit(tensor->DataType);
        for (std::size_t dimension = 0; dimension < tensor->Dimensions(); ++dimension)
            requirement.missingStrides[i] |=
                If(Repeats(*tensor, dimension), DimensionBit(*tensor, dimension));
    }
    return requirement;
}

}  // namespace

bool Covers(const MlssKernelCaps& caps, const MlssRequirement& requirement) {
    using Words = std::array<u32, 4>;
    return std::ranges::equal(std::bit_cast<Words>(caps), std::bit_cast<Words>(requirement),
                              [](u32 offered, u32 asked) { return (offered & asked) == asked; });
}

MlssRequirement DeriveConvolutionRequirement(const MlssConvolutionDesc& convolution) {
    return RequirementOfDescription(convolution);
}

MlssRequirement DeriveGemmRequirement(const MlssGemmDesc& gemm) {
    MlssRequirement requirement = RequirementOfDescription(gemm);
    // No vector is transposed here (see NormalizeGemmDesc), so only the stride of the width is checked.
    requirement.features |=
        If(!gemm.IsMatrixA() && gemm.ADesc.Stride[Width] != 1, GemmFeature::StridedVectorA) |
        If(!gemm.IsMatrixB() && gemm.BDesc.Stride[Width] != 1, GemmFeature::StridedVectorB);
    return requirement;
}

MlssRequirement DeriveConvolutionQueryRequirement(const ConvolutionQueryDesc& convolution) {
    return RequirementOfQuery(convolution);
}

MlssRequirement DeriveGemmQueryRequirement(const GemmQueryDesc& gemm) {
    return RequirementOfQuery(gemm);
}

// The query's input and output have no strides, and there is one image. The output gets a batch bit that no
// kernel's capabilities have, so at present no kernel covers the requirement.
MlssRequirement DeriveGemmBasedQueryRequirement(const ConvolutionQueryDesc& convolution) {
    const auto& [input, filter, bias, output, attributes] = convolution;
    const bool windowRepeats =
        filter.Stride[Channel] != 0 || filter.Stride[Height] != 0 || filter.Stride[Width] != 0;
    const bool biasRepeats = bias.IsPresent() && Repeats(bias, Channel);
    const u8 type = DataTypeBit(input.DataType);
    const u32 precision = PrecisionBit(ConvolutionPrecisionBits, attributes.Precision);
    MlssRequirement requirement{
        .dataTypes = {type, type, type, DataTypeBit(output.DataType)},
        .features = GemmFeature::NotBothTransposed | GemmFeature::TwoMatrices |
                    precision * GemmFeature::Float32 |
                    If(HasMixedTypes(convolution, precision), GemmFeature::MixedTypes)};
    requirement.missingStrides[Operand::A] = If(windowRepeats, DimensionBits::X);
    requirement.missingStrides[Operand::C] =
        If(biasRepeats, DimensionBits::Feature | DimensionBits::Y) | DimensionBits::X;
    requirement.missingStrides[Operand::Output] = DimensionBits::Batch;
    return requirement;
}

}  // namespace BRIVO::MLSS

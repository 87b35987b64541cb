#include "ml/mlss/selectors.h"

#include "ml/convolution/blocking.h"
#include "ml/convolution/tuning_tables.h"
#include "ml/gemm/kernel_choice.h"
#include "ml/mlss/helper_shaders.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

bool Always(const SelectionCase&) {
    return true;
}

bool SkipsHeuristics(const SelectionCase& each) {
    return each.settings.DisableKernelSelectionHeuristics != 0;
}

// --- Convolutions ---

bool TakesDirect(const SelectionCase& each) {
    return each.requirement.dataTypes[Operand::Output] != TypeBits::Float16 ||
           each.requirement.layouts[Operand::Output] != LayoutBits::Nhwc;
}

bool TakesGemmLike(const SelectionCase& each) {
    const MlssConvolutionDesc* convolution = each.shape.description;
    return convolution == nullptr ||
           IsTunedForGemmLike(GemmLikeTuningKey(convolution->Shape, convolution->BiasDesc.IsPresent()));
}

// The Winograd kernel takes no pitches, so an input with gaps needs a padded copy.
bool HasNoGaps(const MlssConvolutionDesc& convolution) {
    const auto& classes = convolution.Classes;
    return (convolution.PaddingNeeded ||
            CheckMlssTensorLayout(convolution.InputDesc, classes[Operand::Input])) &&
           CheckMlssTensorLayout(convolution.BiasDesc, classes[Operand::Bias]) &&
           CheckMlssTensorLayout(convolution.OutputDesc, classes[Operand::Output]);
}

bool TakesWinograd(const SelectionCase& each) {
    constexpr u64 Side = 3, Channels = WinogradBlocking::TileChannels;
    const MlssQueryShape& shape = each.shape;
    const PerDimension &input = shape.input->Size, &filter = shape.filter->Size, &output = shape.output->Size;
    if (filter[Height] != Side || filter[Width] != Side || input[Channel] % Channels != 0 ||
        output[Channel] % Channels != 0 || !HasWinogradActivationCode(shape.attributes->Activation)) {
        return false;
    }
    const bool isWorthwhile =
        !IsConvPaddingZero(*shape.attributes) &&
        IsWinogradWorthwhile(input[Channel], output[Channel], input[Height], input[Width]);
    return (isWorthwhile || SkipsHeuristics(each)) &&
           (shape.description == nullptr || HasNoGaps(*shape.description));
}

// --- Convolutions as products ---

bool HasChangingFilter(const SelectionCase& each) {
    return each.shape.filter->Flags == TensorFlags::None;
}

bool HasWholeTiles(const SelectionCase& each) {
    const auto [m, n, k] = each.shape.product;
    return FitsWholeTiles(m, n, k);
}

bool HasChangingFilterAndWholeTiles(const SelectionCase& each) {
    return HasChangingFilter(each) && HasWholeTiles(each);
}

bool PreferGemm2x16Tile(u64 m, u64 n, u64 k) {
    constexpr u64 MaxColumns = 1023;
    return FitsGemm2x16Shape(m, n, k, MaxColumns);
}
constexpr auto PreferGemm1x16Tile = FitsGemm1x16Shape;
constexpr auto PreferGemm2x16x4Tile = FitsGemm2x16x4Shape;

template <bool (*Prefers)(u64, u64, u64)>
bool HasConstantFilterAnd(const SelectionCase& each) {
    const auto [m, n, k] = each.shape.product;
    return !HasChangingFilter(each) && (SkipsHeuristics(each) || Prefers(m, n, k));
}

// --- Products with a vector ---

bool HasTransposedMatrix(const SelectionCase& each) {
    return each.shape.AIsMatrix && each.shape.transposesA;
}

bool SumsAlongRows(const SelectionCase& each) {
    const MlssQueryShape& shape = each.shape;
    if (HasTransposedMatrix(each)) return false;
    return shape.BIsMatrix ? shape.AIsMatrix || shape.transposesB : shape.columnsOfB <= 1;
}

constexpr StrideRule Any = StrideRule::Any, Packed = StrideRule::Packed;
constexpr ForOperands<StrideRule> AnyStrides{Any, Any, Any, Any}, AllPacked{Packed, Packed, Packed, Packed};
constexpr auto Pointwise = &MlssSettings::EnableGemmbased1x1Convolution;

using enum SelectorList;

constexpr Selector Selectors[] = {
    {Convolution,
     KernelId::Winograd6x3,
     TakesWinograd,
     {Any, Any, Packed, Packed},
     &MlssSettings::EnableWinogradConvolution},
    {Convolution, KernelId::GemmLike, TakesGemmLike, AnyStrides},
    {Convolution, KernelId::GemmLikeHalf, TakesGemmLike, AnyStrides},
    {Convolution, KernelId::Direct, TakesDirect, AnyStrides},

    {GemmBased, KernelId::Gemm2x16x4, HasConstantFilterAnd<PreferGemm2x16x4Tile>, AllPacked, Pointwise},
    {GemmBased, KernelId::Gemm2x16, HasConstantFilterAnd<PreferGemm2x16Tile>, AllPacked, Pointwise},
    {GemmBased, KernelId::Gemm1x16, HasConstantFilterAnd<PreferGemm1x16Tile>, AllPacked, Pointwise},
    {GemmBased, KernelId::GemmNNsp, HasChangingFilterAndWholeTiles, AllPacked},
    {GemmBased, KernelId::GemmNN, HasChangingFilter, AllPacked},

    {Gemm, KernelId::GemvT, HasTransposedMatrix, AnyStrides},
    {Gemm, KernelId::GemvN, SumsAlongRows, AnyStrides},
    {Gemm, KernelId::GemvHalf, SumsAlongRows, AnyStrides},
    {Gemm, KernelId::GemmNNsp, HasWholeTiles, AnyStrides},
    {Gemm, KernelId::GemmNN, Always, AnyStrides},
    {Gemm, KernelId::GemmHalf, Always, AnyStrides},
    {Gemm, KernelId::GemmTN, Always, AnyStrides},
    {Gemm, KernelId::GemmTT, Always, AnyStrides},
};

}  // namespace

bool Selector::IsRegistered(const MlssSettings& settings) const {
    if (enabledBy != nullptr && settings.*enabledBy == 0) return false;
    const u32 forced = settings.ForceConvolutionMetaCommandShader;
    if (list == SelectorList::Gemm || forced == AnyKernel) return true;
    return forced == static_cast<u32>(kernel) && kernel != KernelId::GemmLikeHalf;  // cannot be forced
}

bool Selector::IsSupported(const MlssKernelCaps& caps, const SelectionCase& each) const {
    // A tiled kernel needs a dispatch for each product of a batch.
    const bool needsManyDispatches = list == SelectorList::Gemm &&
                                     (each.requirement.features & GemmFeature::Batches) &&
                                     (caps.features & GemmFeature::TwoMatrices);
    return Covers(caps, each.requirement) &&
           (!needsManyDispatches || each.settings.EnableParallelGEMM != 0) && rule(each);
}

std::span<const Selector> AllSelectors() {
    return Selectors;
}

}  // namespace BRIVO::MLSS

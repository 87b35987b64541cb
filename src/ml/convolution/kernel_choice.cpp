#include "ml/convolution/kernel_choice.h"

#include "ml/convolution/input_passes.h"
#include "ml/convolution/kz_params.h"
#include "ml/convolution/suitability.h"
#include "ml/convolution/tuning_tables.h"
#include "ml/gemm/kernel_choice.h"

namespace BRIVO {

namespace {

using namespace Axis;

ConvolutionQueryDesc AsQuery(const ConvolutionRecord& record) {
    const auto& [input, filter, bias, output, attributes] = record.description;
    return {input, filter, {bias, bias.IsNull}, output, attributes};
}

bool IsPackedAs(const TensorShape& tensor, TensorLayout layout) {
    return IsConvTensorPacked(tensor) && GetTensorLayout(tensor) == layout;
}

// Whether all tensors are packed, the input and the output are NHWC, and there is no output padding. KZ
// kernels and those of the plug-in take no pitches.
bool IsAllPackedNhwc(const ConvolutionRecord& record) {
    const auto& [input, filter, bias, output, attributes] = record.description;
    return IsPackedAs(input, TensorLayout::Nhwc) && IsPackedAs(output, TensorLayout::Nhwc) &&
           IsConvTensorPacked(filter) && record.HasPackedBiasOrNone() && HasNoOutputPadding(attributes);
}

// Whether KZ kernels support the padding: there must be none or, for 3 x 3 filters, one pixel on each side.
// The output must have the size that follows from it.
bool HasKzBorders(const ConvolutionRecord& record) {
    const ConvolutionShape& shape = record.shape;
    if (shape.HasSquareFilter(1)) return !record.paddedInputNeeded && shape.ShrinksImageBy(0);
    if (!shape.IsPadded()) return shape.ShrinksImageBy(2);
    return shape.startPadding == ConvAxes{1, 1} && shape.endPadding == ConvAxes{1, 1} &&
           shape.ShrinksImageBy(0);
}

bool IsKzConvEligible(const ConvolutionRecord& record, const MlHardware& hardware) {
    return IsKzConvolutionPlatform(hardware) && SuitsKz(AsQuery(record)) && IsAllPackedNhwc(record) &&
           HasKzBorders(record) &&
           KzConvolutionParamsOf(record.shape).channelBlocks <= KzConvolutionParams::LargestGroup;
}

bool IsGemmBasedConvEligible(const ConvolutionRecord& record, const MlHardware& hardware) {
    const auto& [input, filter, bias, output, attributes] = record.description;
    const ConvolutionShape& shape = record.shape;
    if (shape.IsHalf() || input.Size[Batch] != 1 || attributes.GroupCount != 1 ||
        shape.stride != ConvAxes{1, 1})
        return false;
    if (!IsPackedAs(input, TensorLayout::Nchw) || !IsPackedAs(filter, TensorLayout::Nchw) ||
        !IsPackedAs(output, TensorLayout::Nchw) || !HasNoOutputPadding(attributes)) {
        return false;
    }
    if (!record.HasConstantFilter()) {
        return IsTunedForGemmBased(
            GemmBasedTuningKey(shape, {hardware.platformCode, hardware.coreFamily, hardware.tier}));
    }
    const u64 m = filter.Size[Batch], n = output.Size[Height] * output.Size[Width], k = filter.Size[Channel];
    return IsPointwiseConvolution(record) &&
           (FitsGemm2x16x4Shape(m, n, k) || FitsGemm2x16Shape(m, n, k) || FitsGemm1x16Shape(m, n, k));
}

bool IsWinogradConvEligible(const ConvolutionRecord& record) {
    const auto& [input, filter, bias, output, attributes] = record.description;
    return GetTensorLayout(input) == TensorLayout::Nhwc && IsConvTensorPacked(output) &&
           (!bias.IsPresent() || IsConvTensorGemmCompatible(bias)) && SuitsWinograd(AsQuery(record));
}

bool IsPluginConvEligible(const ConvolutionRecord& record, const MlHardware& hardware) {
    const bool hasChangingBias = record.HasBias() && record.description.BiasDesc.Flags == TensorFlags::None;
    return hardware.IsPluginPlatform() && record.HasConstantFilter() && !hasChangingBias &&
           IsAllPackedNhwc(record) && SuitsPlugin(AsQuery(record));
}

}  // namespace

ConvVariant SelectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware) {
    if (IsKzConvEligible(record, hardware)) return ConvVariant::Kz;
    if (IsGemmBasedConvEligible(record, hardware)) return ConvVariant::GemmBased;
    if (IsWinogradConvEligible(record)) return ConvVariant::Winograd;
    if (IsPluginConvEligible(record, hardware)) return ConvVariant::Plugin;
    return SelectDirectConvolutionKernel(record, hardware);
}

ConvVariant SelectDirectConvolutionKernel(const ConvolutionRecord& record, const MlHardware& hardware) {
    constexpr i32 LastFamilyWithoutGemmLike = 12;
    const ConvolutionShape& shape = record.shape;
    RefuseUnless(record.description.Attributes.GroupCount == 1);
    const bool isGemmLike = hardware.productFamily > LastFamilyWithoutGemmLike && !IsMaskNeeded(record) &&
                            shape.dilation == ConvAxes{1, 1} && shape.output.stride[Width] <= 1 &&
                            IsTunedForGemmLike(GemmLikeTuningKey(shape, record.HasBias()));
    return isGemmLike ? ConvVariant::GemmLike : ConvVariant::Default;
}

bool IsPointwiseConvolution(const ConvolutionRecord& record) {
    return !record.paddedInputNeeded && record.shape.IsPointwise();
}

bool IsMaskNeeded(const ConvolutionRecord& record) {
    return record.paddedInputNeeded && IsNchw(record.description.InputDesc) && IsMaskWorthwhile(record.shape);
}

}  // namespace BRIVO

#include "ml/convolution/helper_kernels.h"

#include "ml/kernels/kernel_texts.h"
#include "ml/tensor_options.h"

namespace BRIVO {

namespace {

std::string InputAndOutputTypes(TensorDataType type) {
    BuildOptions options;
    DefineElementTypes(options, {"INPUT0", "OUTPUT"}, type);
    return options.Text();
}

std::string BuildKzWeightReorderOptions(const ConvolutionRecord& record) {
    BuildOptions options;
    options.Append(" -DINPUT_TYPE=half  -DOUTPUT_TYPE=half ");
    if (!record.shape.HasSquareFilter(1) && !IsNchw(record.description.FilterDesc))
        options.Define("INPUT_CHANNELS_LAST");
    return options.Text();
}

template <class Constants>
ConvolutionPass PassWithConstants(Device& device, const KernelCode& code, const std::string& options,
                                  const Constants& constants) {
    return {{device, code, options}, constants.Groups(), WordsOfConstants(constants)};
}

}  // namespace

ConvolutionPass PreparePaddingKernel(Device& device, const ConvolutionShape& shape, bool isChannelsLast) {
    return PassWithConstants(
        device, kernel_text::padding(), InputAndOutputTypes(shape.type),
        PaddingConstants::Of(shape, PaddedInputOf(shape, isChannelsLast), isChannelsLast));
}

ConvolutionPass PrepareExpandToColumnsKernel(Device& device, const ConvolutionShape& shape) {
    return PassWithConstants(device, kernel_text::expand2col(),
                             BuildSubgroupUnitTypeOptions(ConvPassGroupWidth, shape.type),
                             ExpandToColumnsConstants::Of(shape));
}

ConvolutionPass PrepareMaskKernel(Device& device, TensorDataType type, const MaskConstants& mask) {
    return PassWithConstants(device, kernel_text::vector_mask(),
                             std::string("-DMASK_TYPE=") + MaskTypeName(type), mask);
}

ConvolutionPass PrepareWinogradParamKernel(Device& device, const ConvolutionRecord& record, u32 offset) {
    const auto [function, first, second] = DecodeOptionalActivation(record.description.Attributes.Activation);
    const WinogradParamConstants constants{WinogradParamRootConstants::Of(record.shape), offset,
                                           MapActivationToKernelCode(function), first, second};
    const std::string options =
        BuildOptions().Define("OUTPUT_TYPE", KernelFloatType(record.shape.type)).Text();
    return {{device, kernel_text::winograd_params(), options}, {}, WordsOfConstants(constants)};
}

ConvolutionPass PrepareWeightReorderKernel(Device& device, const ConvolutionShape& shape,
                                           const WeightLayout& layout, u32 offset) {
    struct {
        WeightReorderParams params;
        WeightLayout::Family family;
    } key{FillWeightReorderParams(shape.filter, shape.IsHalf(), layout), layout.family};
    key.params.outputOffset = offset;
    return {{device, kernel_text::reorder_weights(), MlKernel::KeyOf(key),
             [&] { return BuildWeightReorderOptions(key.params, layout); }},
            WeightReorderGroups(shape.filter, layout)};
}

ConvolutionPass PrepareWinogradFilterKernel(Device& device, const ConvolutionShape& shape, u32 offset) {
    const WeightLayout& layout = weight_layout::Winograd6x3;
    const auto [outputs, inputs, height, width] = shape.filter.size;
    const auto [outputPitch, inputPitch, yPitch, xPitch] = shape.filter.stride;
    return {
        {device, kernel_text::reorder_weights_winograd(), InputAndOutputTypes(shape.type)},
        WeightReorderGroups(shape.filter, layout),
        {layout.separation, inputs, outputPitch, inputPitch, xPitch, yPitch, offset, outputs, width, height}};
}

ConvolutionPass PrepareKzWeightReorderKernel(Device& device, const ConvolutionRecord& record,
                                             const KzConvolutionParams& blocking, u32 offset) {
    const auto [outputs, inputs, height, side] = record.shape.filter.size;
    return {{device, kernel_text::Reorder_weights_kz(), BuildKzWeightReorderOptions(record)},
            {1, 1, blocking.channelBlocks},
            {offset, inputs, outputs, blocking.ocBlock, side, KzConvolutionParams::IcBlock,
             KzConvolutionParams::HalvesPerWord, KzConvolutionParams::DpasDepth}};
}

}  // namespace BRIVO

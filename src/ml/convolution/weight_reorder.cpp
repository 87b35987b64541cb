#include "ml/convolution/weight_reorder.h"

#include "base/bytes.h"
#include "ml/convolution/blocking.h"

namespace BRIVO {

namespace {

using namespace Axis;

u64 ReorderedWeightCount(const ConvTensor& filter, const WeightLayout& layout) {
    const u64 outputs = filter.size[Batch], inputs = filter.size[Channel];
    const u64 height = filter.size[Height], width = filter.size[Width];
    if (layout.family == WeightLayout::Family::Winograd)
        return layout.separation * base::AlignUp(inputs, 4) * height * outputs;
    if (layout.family == WeightLayout::Family::Interleaved)
        return base::AlignUp(outputs, GemmLikeDispatch::ChannelsPerItem) * base::AlignUp(width, 2) * height *
               inputs;
    return base::AlignUp(outputs, layout.subGroupSize) * width * height * inputs;
}

}  // namespace

WeightReorderParams FillWeightReorderParams(const ConvTensor& filter, bool isHalf,
                                            const WeightLayout& layout) {
    const auto [outputs, inputs, height, width] = filter.size;
    WeightReorderParams params{.inputSizeX = width,
                               .inputSizeY = height,
                               .inputXPitch = filter.stride[Width],
                               .inputYPitch = filter.stride[Height],
                               .inputFeaturePitch = filter.stride[Channel],
                               .inputFeatureCount = inputs,
                               .inputIfmPitch = filter.stride[Channel],
                               .inputOfmPitch = filter.stride[Batch],
                               .outputSizeX = width,
                               .outputSizeY = height,
                               .outputXPitch = 1,
                               .outputYPitch = width,
                               .outputFeaturePitch = width * height,
                               .outputFeatureCount = outputs,
                               .outputIfmPitch = width * height,
                               .outputOfmPitch = width * height * inputs,
                               .inputDimensions = OperatorDimensions,
                               .outputDimensions = OperatorDimensions,
                               .subGroupSize = layout.subGroupSize,
                               .isHalf = isHalf};
    if (layout.family == WeightLayout::Family::Interleaved) {
        params.outputXPitch = base::AlignUp(outputs, GemmLikeDispatch::ChannelsPerItem);
        params.outputYPitch = base::AlignUp(width, 2) * params.outputXPitch;
        params.outputIfmPitch = height * params.outputYPitch;
        params.outputOfmPitch = 1;
    }
    return params;
}

ThreadGroups WeightReorderGroups(const ConvTensor& filter, const WeightLayout& layout) {
    const auto [outputs, inputs, height, width] = filter.size;
    if (layout.family == WeightLayout::Family::Winograd)
        return {1, height, base::DivideUp(inputs * outputs, layout.subGroupSize)};
    return {base::DivideUp(outputs, layout.subGroupSize), inputs, width * height};
}

u64 WeightReorderOutputSize(const ConvTensor& filter, const WeightLayout& layout, TensorDataType type) {
    return base::AlignUp(ReorderedWeightCount(filter, layout) * TensorDataTypeSize(type), 64);
}

void DefineWeightReorderParams(BuildOptions& options, const WeightReorderParams& params) {
    options.Define("INPUT0_SIMPLE", 1)
        .Define("INPUT0_SIZE_X", params.inputSizeX)
        .Define("INPUT0_SIZE_Y", params.inputSizeY)
        .Define("INPUT0_OFFSET", params.inputOffset)
        .Define("INPUT0_X_PITCH", params.inputXPitch)
        .Define("INPUT0_Y_PITCH", params.inputYPitch)
        .Define("INPUT0_FEATURE_PITCH", params.inputFeaturePitch)
        .Define("INPUT0_FEATURE_NUM", params.inputFeatureCount)
        .Define("INPUT0_IFM_PITCH", params.inputIfmPitch)
        .Define("INPUT0_OFM_PITCH", params.inputOfmPitch)
        .Define("INPUT0_DIMS", params.inputDimensions)
        .Define("OUTPUT_SIMPLE", 0)
        .Define("OUTPUT_SIZE_Y", params.outputSizeY)
        .Define("OUTPUT_SIZE_X", params.outputSizeX)
        .Define("OUTPUT_OFFSET", params.outputOffset)
        .Define("OUTPUT_X_PITCH", params.outputXPitch)
        .Define("OUTPUT_Y_PITCH", params.outputYPitch)
        .Define("OUTPUT_FEATURE_PITCH", params.outputFeaturePitch)
        .Define("OUTPUT_FEATURE_NUM", params.outputFeatureCount)
        .Define("OUTPUT_IFM_PITCH", params.outputIfmPitch)
        .Define("OUTPUT_OFM_PITCH", params.outputOfmPitch)
        .Define("OUTPUT_DIMS", params.outputDimensions)
        .Define("SUB_GROUP_SIZE", params.subGroupSize)
        .Define("FP16_UNIT_USED", params.isHalf);
}

std::string BuildWeightReorderOptions(const WeightReorderParams& params, const WeightLayout& layout) {
    const std::string_view type = params.isHalf ? "half" : "float";
    BuildOptions options;
    DefineWeightReorderParams(options, params);
    return options.Define("OUTPUT_SIMPLE", 0)
        .Define("OUTPUT_LAYOUT_IMAGE_2D_WEIGHTS_C1_B_FYX", 0)
        .Define(layout.macro)
        .Define("INPUT0_TYPE", type)
        .Define("OUTPUT_TYPE", type)
        .Text();
}

}  // namespace BRIVO

#include "ml/convolution/options.h"

#include "ml/build_options.h"
#include "ml/convolution/blocking.h"
#include "ml/convolution/input_passes.h"
#include "ml/tensor_options.h"

namespace BRIVO {

namespace {

using namespace Axis;

// Defines groups of build options that several convolution kernels share.
class ConvOptions : public BuildOptions {
  public:
    explicit ConvOptions(const ConvolutionRecord& record) : record_(record), shape_(record.shape) {}

    void Pair(const std::string& name, const ConvAxes& values) {
        Define(name + "_X", values[Spatial::X]).Define(name + "_Y", values[Spatial::Y]);
    }
    void ImageSize(const std::string& name, const ConvTensor& tensor) {
        Pair(name + "_SIZE", {tensor.size[Height], tensor.size[Width]});
    }
    void Pitches(const std::string& name, const ConvTensor& tensor) {
        Define(name + "_X_PITCH", tensor.stride[Width]).Define(name + "_Y_PITCH", tensor.stride[Height]);
        Define(name + "_FEATURE_PITCH", tensor.stride[Channel])
            .Define(name + "_BATCH_PITCH", tensor.stride[Batch]);
    }
    void InputTensor(const ConvTensor& read) {
        ImageSize("INPUT0", read);
        Define("INPUT0_OFFSET", 0);
        Pitches("INPUT0", read);
        Define("INPUT0_FEATURE_NUM", read.size[Channel]);
    }
    void FilterPlace(const ConvMemoryLayout& memory) {
        Define("FILTER_IFM_NUM", shape_.input.size[Channel])
            .Define("FILTER_OFM_NUM", shape_.output.size[Channel]);
        Define("FILTER_OFFSET", memory.filterOffset);
    }
    void BiasPlace(const ConvMemoryLayout& memory, u64 pitchIfAbsent) {
        Define("BIAS_OFFSET", memory.biasDestOffset);
        Define("BIAS_FEATURE_PITCH",
               record_.HasBias() ? record_.description.BiasDesc.Stride[Channel] : pitchIfAbsent);
    }
    void BiasPerChannel() {
        const ConvolutionCreateDesc& convolution = record_.description;
        Define("BIAS_PER_OFM", record_.HasBias() && TensorElementCount(convolution.BiasDesc) !=
                                                        TensorElementCount(convolution.OutputDesc));
    }
    void Window() {
        Pair("STRIDE_SIZE", shape_.stride);
        ImageSize("FILTER", shape_.filter);
        Pair("PADDING_SIZE", shape_.startPadding);
    }
    void OutputTensor(bool hasBatch) {
        const PerDimension& padding = record_.description.Attributes.OutputPadding;
        ImageSize("OUTPUT", shape_.output);
        Define("OUTPUT_OFFSET", 0);
        Pitches("OUTPUT", shape_.output);
        Define("OUTPUT_FEATURE_NUM", shape_.output.size[Channel]);
        if (hasBatch) Define("OUTPUT_BATCH_NUM", shape_.output.size[Batch]);
        Define("INPUT0_OFFSET_WITH_PADDING", 0);
        Define("OUTPUT_PADDING_X", padding[Width]).Define("OUTPUT_PADDING_Y", padding[Height]);
        if (!hasBatch) return;
        Define("OUTPUT_PADDING_FEATURE", padding[Channel]).Define("OUTPUT_PADDING_BATCH", padding[Batch]);
        Define("OUTPUT_PADDING", padding[Width] != 0 || padding[Height] != 0);
    }

  private:
    const ConvolutionRecord& record_;
    const ConvolutionShape& shape_;
};

ConvTensor InputAsRead(const ConvolutionRecord& record, bool isChannelsLast) {
    return record.paddedInputNeeded ? PaddedInputOf(record.shape, isChannelsLast) : record.shape.input;
}

void BuildConvolutionBlockOptions(ConvOptions& options, const ConvolutionRecord& record, bool hasMask) {
    const ConvolutionShape& shape = record.shape;
    const BfyxDispatch blocking = ComputeBfyxDispatch(shape);
    options.Define("OUTPUT_BLOCK_WIDTH", blocking.outputBlockWidth)
        .Define("OUTPUT_BLOCK_HEIGHT", blocking.outputBlockHeight)
        .Define("IN_BLOCK_WIDTH", blocking.inputBlockWidth)
        .Define("PREFETCH", blocking.prefetch)
        .Define("IN_BLOCK_ARRAY_SIZE", blocking.inputBlockArraySize)
        .Define("SUB_GROUP_SIZE", BfyxDispatch::SubGroupSize)
        .Define("BIAS_TERM", record.HasBias())
        .Define("MASK_TERM", hasMask);
    if (blocking.leftovers != 0) options.Define("LEFTOVERS", blocking.leftovers);
    DefineUnitType(options, shape.type);
    options.Define("MASK_TYPE", MaskTypeName(shape.type));
    DefineActivation(options, DecodeOptionalActivation(record.description.Attributes.Activation));
}

void BuildConvolutionLayoutOptions(ConvOptions& options, const ConvolutionRecord& record,
                                   const ConvMemoryLayout& memory) {
    const ConvolutionShape& shape = record.shape;
    const ConvTensor read = InputAsRead(record, false);
    options.Pitches("INPUT0", read);
    options.Pitches("INPUT_ORIG", shape.input);
    options.Define("INPUT_PADDED_WIDTH", read.stride[Height])
        .Define("INPUT_PADDED_HEIGHT", read.stride[Channel] / read.stride[Height]);
    options.Pair("DILATION_SIZE", shape.dilation);
    options.FilterPlace(memory);
    options.BiasPlace(memory, 0);
    options.Window();
    options.OutputTensor(false);
}

void BuildGemmLikeBlockOptions(ConvOptions& options, const ConvolutionRecord& record) {
    const ConvolutionShape& shape = record.shape;
    const GemmLikeDispatch blocking = ComputeGemmLikeDispatch(shape);
    options.Define("FILTER_SIZE_X_DIV2", shape.filter.size[Width] / 2)
        .Define("ALIGNED_OFM", blocking.alignedChannels)
        .Define("SUB_GROUP_SIZE", blocking.subGroupSize)
        .Define("BIAS_TERM", record.HasBias());
    if (blocking.hasLeftovers) options.Define("LEFTOVERS", 1);
    DefineUnitType(options, shape.type);
    DefineActivation(options, ActivationOf(record.description.Attributes.Activation));
}

void BuildGemmLikeLayoutOptions(ConvOptions& options, const ConvolutionRecord& record,
                                const ConvMemoryLayout& memory) {
    const ConvolutionShape& shape = record.shape;
    options.InputTensor(InputAsRead(record, false));
    options.Define("INPUT0_BATCH_NUM", shape.input.size[Batch]);
    options.Pair("DILATION_SIZE", shape.dilation);
    options.Define("FILTER_OFFSET", memory.filterOffset);
    options.BiasPlace(memory, 1);
    options.Define("BIAS_BATCH_PITCH", 1);
    options.BiasPerChannel();
    options.Window();
    options.OutputTensor(true);
    options.Define("GLOBAL_SIZE_X", ComputeGemmLikeDispatch(shape).groups.x)
        .Define("INPUT_BUFFER_WIDTH_PADDED")
        .Define("INPUT_BUFFER_HEIGHT_PADDED");
}

void BuildWinogradLayoutOptions(ConvOptions& options, const ConvolutionRecord& record,
                                const ConvMemoryLayout& memory) {
    const ConvolutionShape& shape = record.shape;
    const auto [filters, channels, rows, columns] = shape.filter.size;
    const ConvTensor read = InputAsRead(record, true);
    options.InputTensor(read);
    options.Define("INPUT_PADDED_WIDTH", read.stride[Height] / channels)
        .Define("INPUT_PADDED_HEIGHT", read.stride[Batch] / read.stride[Height]);
    options.Pair("DILATION_SIZE", shape.dilation);
    options.FilterPlace(memory);
    options.Define("FILTER_X_PITCH", 1)
        .Define("FILTER_Y_PITCH", columns)
        .Define("FILTER_OFM_PITCH", columns * rows * channels)
        .Define("FILTER_IFM_PITCH", columns * rows);
    options.BiasPlace(memory, 0);
    options.Define("BIAS_BATCH_PITCH", 0);
    options.BiasPerChannel();
    options.Window();
    options.Define("KROWSW", rows)
        .Define("KCOLSW", columns)
        .Define("INOUT_WIDTH", shape.output.size[Width])
        .Define("INOUT_HEIGHT", shape.output.size[Height])
        .Define("INPUT0_LAYOUT_BYXF", 1)
        .Define("OUTPUT_LAYOUT_BYXF", !IsNchw(record.description.OutputDesc));
    options.OutputTensor(true);
    options.Define("WINO_PARAMS_OFFSET", memory.winogradParamsOffset);
}

}  // namespace

std::string FormatDefaultConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory,
                                     bool hasMask) {
    ConvOptions options(record);
    BuildConvolutionBlockOptions(options, record, hasMask);
    BuildConvolutionLayoutOptions(options, record, memory);
    DefineElementTypes(options, {"UNIT"}, record.shape.type);
    return options.Text();
}

std::string FormatGemmLikeConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory) {
    ConvOptions options(record);
    BuildGemmLikeBlockOptions(options, record);
    BuildGemmLikeLayoutOptions(options, record, memory);
    DefineElementTypes(options, {"UNIT", "INPUT0", "OUTPUT", "FILTER", "BIAS"}, record.shape.type);
    return options.Text();
}

std::string FormatWinogradConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory) {
    const TensorDataType type = record.shape.type;
    ConvOptions options(record);
    options.Define("SUB_GROUP_SIZE", WinogradBlocking::SubGroupSize).Define("BIAS_TERM", record.HasBias());
    DefineUnitType(options, type);
    BuildWinogradLayoutOptions(options, record, memory);
    DefineElementTypes(options, {"UNIT", "INPUT0", "OUTPUT", "FILTER"}, type);
    options.Define("FP32_WEIGHTS", 1);
    DefineElementTypes(options, {"BIAS"}, type);
    return options.Text();
}

}  // namespace BRIVO

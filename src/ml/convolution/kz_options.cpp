#include "ml/build_options.h"
#include "ml/convolution/kz_params.h"
#include "ml/convolution/options.h"
#include "ml/persistent_layout.h"

namespace BRIVO {

namespace {

using namespace Axis;

constexpr u32 BytesPerHalf = 2;

// How the two levels of cache treat the input, the weights and the output.
constexpr std::pair<const char*, const char*> KzCacheHintNames[] = {
    {"IN_L1", "CacheHint::Cached"},  {"IN_L3", "CacheHint::Cached"},     {"WEI_L1", "CacheHint::Cached"},
    {"WEI_L3", "CacheHint::Cached"}, {"OUT_L1", "CacheHint::WriteBack"}, {"OUT_L3", "CacheHint::WriteBack"}};

void DefineKzImages(BuildOptions& options, const ConvolutionShape& shape) {
    const ConvDimensions &input = shape.input.size, &output = shape.output.size;
    const u32 padding = shape.startPadding[Spatial::X];
    options.Define("INP_WIDTH", input[Width])
        .Define("INP_HEIGHT", input[Height])
        .Define("OUT_WIDTH", output[Width])
        .Define("OUT_HEIGHT", output[Height])
        .Define("INP_PAD", padding)
        .Define("OUT_PAD", 0)
        .Define("INP_PAD_WIDTH", input[Width] + 2 * padding)
        .Define("INP_PAD_HEIGHT", input[Height] + 2 * padding)
        .Define("OUT_PAD_WIDTH", output[Width])
        .Define("OUT_PAD_HEIGHT", output[Height]);
}

void DefineKzBlocks(BuildOptions& options, const ConvolutionShape& shape,
                    const KzConvolutionParams& blocking) {
    const auto [outputs, inputs, rows, side] = shape.filter.size;
    options.Define("IC", inputs)
        .Define("OC", outputs)
        .Define("IC_BLOCK", KzConvolutionParams::IcBlock)
        .Define("OC_BLOCK", blocking.ocBlock)
        .Define("WEIGHT_IC_BLOCK", KzConvolutionParams::IcBlock)
        .Define("OC_TILES", outputs / KzConvolutionParams::DpasDepth)
        .Define("INT_BLOCK", KzConvolutionParams::HalvesPerWord)
        .Define("K_SIZE", side)
        .Define("IC_CHUNKS", inputs / KzConvolutionParams::IcBlock)
        .Define("OC_CHUNKS", blocking.channelBlocks)
        .Define("BLOCK_W", blocking.blockWidth)
        .Define("BLOCK_H", blocking.blockHeight)
        .Define("HAS_BLOCK_W_LEFTOVER", blocking.blockWidthLeftover != 0)
        .Define("HAS_BLOCK_H_LEFTOVER", 0)
        .Define("BLOCK_W_LEFTOVER", blocking.blockWidthLeftover)
        .Define("BLOCK_H_LEFTOVER", 0)
        .Define("GWS_SIZE_X", blocking.groups.x)
        .Define("GWS_SIZE_Y", blocking.groups.y)
        .Define("GWS_SIZE_Z", blocking.groups.z * blocking.channelBlocks)
        .Define("LWS_SIZE_X", 1)
        .Define("LWS_SIZE_Y", 1)
        .Define("LWS_SIZE_Z", blocking.channelBlocks);
}

void BuildKzDpasConvolutionOptions(BuildOptions& options, const ConvolutionRecord& record,
                                   const ConvMemoryLayout& memory) {
    const ConvolutionShape& shape = record.shape;
    const KzConvolutionParams blocking = KzConvolutionParamsOf(shape);
    const std::string_view type = GetOclTypeName(shape.type);
    const u32 maskSize = blocking.KzConvPaddedExtent();
    options.Define("WEI_OFFSET", memory.filterOffset)
        .Define("BIAS_OFFSET", memory.biasDestOffset * BytesPerHalf)
        .Define("DPAS_DEPTH", KzConvolutionParams::DpasDepth);
    for (const char* name : {"BLOCK_W_CHUNK", "MAX_DPAS_REPEAT", "DPAS_REPEAT"})
        options.Define(name, blocking.blockWidthChunk);
    DefineKzImages(options, shape);
    DefineKzBlocks(options, shape, blocking);
    options
        .Define("USE_RELU", record.description.Attributes.Activation.IsPresent())  // it can only be ReLU
        .Define("USE_BIAS", record.HasBias())
        .Define("USE_MASK", !shape.HasSquareFilter(1))
        .Define("DEST_TYPE", type)
        .Define("INPUT_TYPE", type)
        .Append(" -DWEIGHTS_TYPE=half -DACCUMULATOR_TYPE=float")
        .Append(" -DACTIVATION_TYPE=half -DPACKED_TYPE=int -DMASK_TYPE=short")
        .Define("MASK_VECTOR_SIZE", maskSize)
        .Define("MASK_BUFFER_SIZE", base::AlignUp(u64{maskSize} * BytesPerHalf, PersistentLayout::Alignment))
        .Define("MASK_Y_BASE", blocking.KzConvPaddedWidth())
        .Define("DEVICE_SUPPORTS_LSC", 1);
    for (const auto& [cache, hint] : KzCacheHintNames) options.Define(cache, hint);
    options.Define("OUT_DT_IS_FP16", shape.IsHalf())
        .Define("DEBUG_OUTPUT", 0)
        .Define("INPUT_TYPE", type)
        .Define("OUTPUT_TYPE", type)
        .Define("INPUT0_FEATURE_NUM", shape.input.size[Channel]);
}

}  // namespace

std::string_view GetOclTypeName(TensorDataType type) {
    constexpr std::string_view Names[] = {"float", "half", "uint", "int", "ushort", "short", "uchar", "char"};
    const auto index = static_cast<u64>(type);
    return index < std::size(Names) ? Names[index] : "unknown";
}

std::string BuildKzCompileOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory) {
    BuildOptions options;
    options.Append(
        "-Qxkz_steppingB -Qxkz_doubleGRF -Qxkz_jit_option=-noLocalSplit "
        "-Qxkz_jit_option=-globalTokenAllocation "
        "-Qxkz_jit_option=-enableBCR -Qxkz_jit_option=-SWSBDepReduction  -mKZ_no_debug -Qunused-arguments");
    BuildKzDpasConvolutionOptions(options, record, memory);
    return options.Append(R"(  -I " ")").Text();
}

}  // namespace BRIVO

#include "ml/convolution/tuning_tables.h"

#include "base/table.h"
#include "shader/kernel_code.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace Spatial;

// A layer in single precision, for one square image and with square filters.
struct TunedLayer {
    u32 channels;
    u32 side;
    u32 filters;
    u32 filterSide;
    u32 stride = 1;
    u32 padding = 0;

    ConvolutionShape Shape() const {
        const u32 outputSide = (side + 2 * padding - filterSide) / stride + 1;
        return {.type = TensorDataType::Float32,
                .input = {{1, channels, side, side}},
                .filter = {{filters, channels, filterSide, filterSide}},
                .output = {{1, filters, outputSide, outputSide}},
                .stride = {stride, stride},
                .dilation = {1, 1},
                .startPadding = {padding, padding},
                .endPadding = {padding, padding}};
    }
};

struct GemmLikeRow {
    u64 key;
    bool isFaster;
};
GemmLikeRow WithBias(const TunedLayer& layer, bool isFaster) {
    return {GemmLikeTuningKey(layer.Shape(), true), isFaster};
}
// This table and the next are incomplete: they have only the layers that have been measured.
const GemmLikeRow ConvGemmLikeVariantTable[] = {
    WithBias({.channels = 3, .side = 227, .filters = 64, .filterSide = 3, .stride = 2}, true),
    WithBias({.channels = 16, .side = 56, .filters = 64, .filterSide = 1}, true),
    WithBias({.channels = 64, .side = 56, .filters = 16, .filterSide = 1}, false),
};

u64 OnPlatform(u32 platformCode, const TunedLayer& layer) {
    return GemmBasedTuningKey(layer.Shape(), {platformCode});
}
const u64 GemmBasedConvVariantTable[] = {
    OnPlatform(33, {.channels = 64, .side = 56, .filters = 128, .filterSide = 1}),
    OnPlatform(33, {.channels = 256, .side = 27, .filters = 128, .filterSide = 1}),
    OnPlatform(29, {.channels = 512, .side = 7, .filters = 512, .filterSide = 3, .padding = 1}),
};

u64 HashOfTuningKey(std::initializer_list<u64> words) {
    return HashWords64({reinterpret_cast<const u8*>(words.begin()), words.size() * sizeof(u64)});
}

}  // namespace

// The zeros are the values of a third spatial dimension, which no supported convolution has.
u64 GemmLikeTuningKey(const ConvolutionShape& shape, bool hasBias) {
    const ConvDimensions &input = shape.input.size, &filter = shape.filter.size, &output = shape.output.size;
    const auto padding = [&](std::size_t axis) {
        return u64{shape.startPadding[axis]} + shape.endPadding[axis];
    };
    // clang-format off
    return HashOfTuningKey({input[Batch], input[Channel], input[Height], input[Width], 0,
                            output[Batch], output[Channel], output[Height], output[Width], 0,
                            static_cast<u64>(shape.type), !hasBias,
                            filter[Batch], filter[Channel], filter[Height], filter[Width], 0,
                            shape.stride[Y], shape.stride[X], 0,
                            padding(Y), padding(X), 0});
    // clang-format on
}

bool IsTunedForGemmLike(u64 key) {
    const GemmLikeRow* row = std::ranges::find(ConvGemmLikeVariantTable, key, &GemmLikeRow::key);
    return row != std::end(ConvGemmLikeVariantTable) && row->isFaster;
}

u64 GemmBasedTuningKey(const ConvolutionShape& shape, const TunedPlatform& platform) {
    constexpr u32 UnmeasuredPlatform = 1210, Substitute = 33, CoreWithTiers = 12;
    const ConvDimensions &input = shape.input.size, &filter = shape.filter.size;
    // clang-format off
    return HashOfTuningKey({platform.platformCode == UnmeasuredPlatform ? Substitute : platform.platformCode,
                            platform.coreFamily == CoreWithTiers ? platform.tier : 0,
                            OperatorDimensions, input[Channel], input[Height], input[Width],
                            shape.output.size[Channel], filter[Height], filter[Width],
                            shape.stride[Y], shape.stride[X], shape.dilation[Y], shape.dilation[X],
                            shape.startPadding[Y], shape.startPadding[X], static_cast<u64>(shape.type)});
    // clang-format on
}

bool IsTunedForGemmBased(u64 key) {
    return base::Contains(GemmBasedConvVariantTable, key);
}

}  // namespace BRIVO

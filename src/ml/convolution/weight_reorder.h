#pragma once

#include "ml/build_options.h"
#include "ml/convolution/shape.h"
#include "ml/record_kernel.h"

// The kernels that bring a filter into the order in which a main kernel reads it. The orders are described in
// kernels/convolution/weight_layouts.clh.

namespace BRIVO {

// The values of the build options. Offsets count elements of the given filter's type, even if the reordered
// weights have another type.
struct WeightReorderParams {
    u32 inputSizeX;
    u32 inputSizeY;
    u32 inputOffset;
    u32 inputXPitch;
    u32 inputYPitch;
    u32 inputFeaturePitch;
    u32 inputFeatureCount;
    u32 inputIfmPitch;
    u32 inputOfmPitch;
    u32 outputSizeX;
    u32 outputSizeY;
    u32 outputOffset;
    u32 outputXPitch;
    u32 outputYPitch;
    u32 outputFeaturePitch;
    u32 outputFeatureCount;
    u32 outputIfmPitch;
    u32 outputOfmPitch;
    u32 inputDimensions;
    u32 outputDimensions;
    u32 subGroupSize;  // also the size of a work-group
    u32 isHalf;
};
static_assert(sizeof(WeightReorderParams) == 22 * sizeof(u32));

struct WeightLayout {
    enum class Family : u32 { Sliced, Interleaved, Winograd };

    Family family;
    u32 subGroupSize;
    const char* macro;   // the build option that selects it in reorder_weights
    u32 separation = 0;  // Winograd: how many values replace three weights
};

namespace weight_layout {
using enum WeightLayout::Family;
inline constexpr WeightLayout OsIyxOsv16{Sliced, 16, "OUTPUT_LAYOUT_OS_IYX_OSV16"};
inline constexpr WeightLayout InterleavedOsv8{Interleaved, 8, "OUTPUT_LAYOUT_IY_XS_OS_XSV2_OSV8__AO32"};
inline constexpr WeightLayout InterleavedOsv16{Interleaved, 16, "OUTPUT_LAYOUT_IY_XS_OS_XSV2_OSV16__AO32"};
inline constexpr WeightLayout Winograd6x3{Winograd, 32, nullptr, 8};
}  // namespace weight_layout

// Leaves both offsets 0.
WeightReorderParams FillWeightReorderParams(const ConvTensor& filter, bool isHalf,
                                            const WeightLayout& layout);
ThreadGroups WeightReorderGroups(const ConvTensor& filter, const WeightLayout& layout);
// In bytes, rounded up to a multiple of 64. `type` is that of the reordered weights.
u64 WeightReorderOutputSize(const ConvTensor& filter, const WeightLayout& layout, TensorDataType type);

// Defines only the options for the parameters.
void DefineWeightReorderParams(BuildOptions& options, const WeightReorderParams& params);
// Returns all options. The layout must have a macro.
std::string BuildWeightReorderOptions(const WeightReorderParams& params, const WeightLayout& layout);

}  // namespace BRIVO

#pragma once

#include "ml/convolution/shape.h"
#include "ml/record_kernel.h"

// The constants of the small kernels that run before a main kernel and need no filter, in the order of the
// kernels' parameters, with their thread groups and the size of their output. Offsets count elements.

namespace BRIVO {

// Each work-group of these kernels is one row of this many work-items.
inline constexpr u32 ConvPassGroupWidth = 16;

// padding: copies the input, with zeros around it.
struct PaddingConstants {
    u32 inputOffset;
    u32 inputWidth;
    u32 inputHeight;
    u32 inputXPitch;
    u32 inputYPitch;
    u32 inputFeaturePitch;
    u32 inputBatchPitch;
    u32 outputOffset;
    u32 outputWidth;
    u32 outputHeight;
    u32 outputXPitch;
    u32 outputYPitch;
    u32 outputFeaturePitch;
    u32 outputOffsetX;
    u32 outputOffsetY;
    u32 featureCount;
    u32 batchCount;
    u32 outputBatchPitch;
    u32 isChannelsLast;

    // `padded` has the strides of the copy.
    static PaddingConstants Of(const ConvolutionShape& shape, const ConvTensor& padded, bool isChannelsLast);
    u32 OutputElements() const { return batchCount * outputBatchPitch; }
    ThreadGroups Groups() const;
};
static_assert(sizeof(PaddingConstants) == 19 * sizeof(u32));

// vector_mask: writes a flag for each column of the padded input, then one for each row. The flags of the
// padding are 0, so a kernel that tests them can read the input itself instead of a padded copy. A flag is as
// large as an element of the tensors.
struct MaskConstants {
    u32 size;
    u32 columnStart;
    u32 columnEnd;
    u32 rowStart;
    u32 rowEnd;
    u32 outputOffset;

    static MaskConstants Of(const ConvolutionShape& shape, u32 paddedWidth, u32 paddedHeight);
    ThreadGroups Groups() const;
};
static_assert(sizeof(MaskConstants) == 6 * sizeof(u32));
// Whether a mask is better than a padded copy. For a small image, the copy costs less than testing the mask's
// flags.
bool IsMaskWorthwhile(const ConvolutionShape& shape);
constexpr const char* MaskTypeName(TensorDataType type) {
    return type == TensorDataType::Float32 ? "uint" : "ushort";
}

// expand2col: writes a matrix with one window of a packed NCHW image in each column.
struct ExpandToColumnsConstants {
    u32 inputFeatures;
    u32 inputHeight;
    u32 inputWidth;
    u32 filterHeight;
    u32 filterWidth;
    ConvAxes startPadding;
    ConvAxes stride;
    ConvAxes dilation;
    u32 outputFeatures;
    u32 outputHeight;
    u32 outputWidth;
    u32 inputOffset;
    u32 outputOffset;

    static ExpandToColumnsConstants Of(const ConvolutionShape& shape);
    u64 OutputElements() const;
    ThreadGroups Groups() const;
};
static_assert(sizeof(ExpandToColumnsConstants) == 16 * sizeof(u32));

// winograd_params: stores its constants where the Winograd kernel reads them. Needs only one work-group. The
// sizes are always root constants. The four other members of WinogradParamConstants are build options in
// shaders of the selection catalogue.
struct WinogradParamRootConstants {
    u32 inputDepth;
    u32 outputDepth;
    u32 outputWidth;
    ConvAxes inputOffset;
    u32 inputFeatureSlice;
    ConvAxes outputOffset;
    u32 outputFeatureSlice;

    static WinogradParamRootConstants Of(const ConvolutionShape& shape);
};
struct WinogradParamConstants {
    WinogradParamRootConstants sizes;
    u32 parameterOffset;
    u32 activationCode;  // see MapActivationToKernelCode
    f32 activationA;
    f32 activationB;
};
static_assert(sizeof(WinogradParamConstants) == 13 * sizeof(u32));

}  // namespace BRIVO

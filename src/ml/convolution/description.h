#pragma once

#include "ml/gemm/description.h"

namespace BRIVO {

enum class ConvolutionMode : u64 { Convolution, CrossCorrelation };
enum class ConvolutionDirection : u64 { Forward, Backward };

struct ConvolutionAttributes {
    ConvolutionMode Mode;
    ConvolutionDirection Direction;
    TensorDataType Precision;
    PerSpatialAxis Stride;
    PerSpatialAxis Dilation;
    PerSpatialAxis StartPadding;
    PerSpatialAxis EndPadding;
    u64 DimensionCount;  // only the spatial dimensions
    PerDimension OutputPadding;
    u64 GroupCount;
    MetaCommandOptionalActivation Activation;
    u64 BindFlags;
};

template <class Tensor>
struct ConvolutionDesc {
    Tensor InputDesc;
    Tensor FilterDesc;
    OptionalTensor<Tensor> BiasDesc;
    Tensor OutputDesc;
    ConvolutionAttributes Attributes;

    TensorList<Tensor, 4> Tensors() const {
        return {&InputDesc, &FilterDesc, BiasDesc.OrNull(), &OutputDesc};
    }
};
using ConvolutionCreateDesc = ConvolutionDesc<MetaCommandTensorDesc>;
using ConvolutionQueryDesc = ConvolutionDesc<MetaCommandQueryTensorDesc>;
using LegacyConvolutionCreateDesc = ConvolutionDesc<LegacyTensorDesc>;
static_assert(PackedSize<ConvolutionCreateDesc>() == 856 && PackedSize<ConvolutionQueryDesc>() == 632 &&
              PackedSize<LegacyConvolutionCreateDesc>() == 664);

extern const OperatorParameters ConvolutionParameters, LegacyConvolutionParameters;

// Returns the application's description, converted from the older form if it came with the first GUID, and
// with missing strides filled in. Throws if the driver does not support it.
ConvolutionCreateDesc ImportConvolutionDesc(const CreationRequest& request);

HRESULT ValidateConvolutionDesc(const ConvolutionCreateDesc& convolution, const MlHardware& hardware);
HRESULT ValidateConvolutionMetaCommand(const ConvolutionQueryDesc& convolution, const MlHardware& hardware);
// Takes a description that is otherwise valid. Returns E_INVALIDARG if its sizes contradict each other or a
// stride or dilation is 0, and DXGI_ERROR_UNSUPPORTED if no kernel can compute the convolution. The output
// may have any height and width: windows that reach beyond the padding find zeros there too.
template <class Tensor>
HRESULT CheckConvolutionSizes(const ConvolutionDesc<Tensor>& convolution);
HRESULT QueryConvolutionLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

// Whether the convolution is within the limits of the driver's own kernels.
bool FitsOwnKernels(const TensorShape& filter, const ConvolutionAttributes& attributes);
bool IsConvPaddingZero(const ConvolutionAttributes& attributes);
bool HasNoOutputPadding(const ConvolutionAttributes& attributes);
// Whether the tensor is NCHW or NHWC and has no gaps. The elements of an NHWC tensor may overlap.
bool IsConvTensorGemmCompatible(const TensorShape& tensor);
// Whether the tensor is GEMM-compatible and its elements do not overlap. Kernels then need no pitches for it.
bool IsConvTensorPacked(const TensorShape& tensor);
// Describes the convolution as a matrix product: A has a filter in each row, B a window of the input in each
// column. If the filter is not NCHW, the descriptions of A, B and the output stay empty.
GemmCreateDesc BuildGemmDescFromConvDesc(const ConvolutionCreateDesc& convolution);

}  // namespace BRIVO

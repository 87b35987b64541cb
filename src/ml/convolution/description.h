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
    u64 DimensionCount;  // the spatial ones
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

// The application's description in the newest form and with all its strides. Throws when it is refused.
ConvolutionCreateDesc ImportConvolutionDesc(const CreationRequest& request);

HRESULT ValidateConvolutionDesc(const ConvolutionCreateDesc& convolution, const MlHardware& hardware);
HRESULT ValidateConvolutionMetaCommand(const ConvolutionQueryDesc& convolution, const MlHardware& hardware);
// Takes a description that is valid otherwise. Returns E_INVALIDARG when its sizes contradict each other, and
// DXGI_ERROR_UNSUPPORTED for what no kernel computes. The output's height and width are free: windows that
// reach beyond the padding find zeros there too.
template <class Tensor>
HRESULT CheckConvolutionSizes(const ConvolutionDesc<Tensor>& convolution);
HRESULT QueryConvolutionLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

// The limits of all kernels but the plug-in's.
bool FitsOwnKernels(const TensorShape& filter, const ConvolutionAttributes& attributes);
bool IsConvPaddingZero(const ConvolutionAttributes& attributes);
bool HasNoOutputPadding(const ConvolutionAttributes& attributes);
// Whether the tensor lies in memory as the GEMM-like kernels read it.
bool IsConvTensorGemmCompatible(const TensorShape& tensor);
// Whether it lies so and its elements do not overlap: a kernel finds them without being told a pitch.
bool IsConvTensorPacked(const TensorShape& tensor);
// The convolution as the product of its filters, one in each row, and its input, one window in each column.
// Without an NCHW filter the operands stay empty.
GemmCreateDesc BuildGemmDescFromConvDesc(const ConvolutionCreateDesc& convolution);

}  // namespace BRIVO

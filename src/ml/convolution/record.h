#pragma once

#include "ml/convolution/description.h"
#include "ml/convolution/shape.h"

namespace BRIVO {

// A valid description, with the values derived from it that do not depend on the choice of a kernel.
struct ConvolutionRecord {
    ConvolutionCreateDesc description;
    ConvolutionShape shape;
    bool paddedInputNeeded;  // some window reaches, or may reach, beyond the input

    bool HasBias() const { return description.BiasDesc.IsPresent(); }
    // Whether the bias, if there is one, has no gaps. Some kernels take no pitch for it.
    bool HasPackedBiasOrNone() const {
        return !HasBias() || description.BiasDesc.Stride[Axis::Channel] == 1 ||
               description.BiasDesc.Size[Axis::Channel] == 1;
    }
    // Whether the filter never changes: once prepared, it is kept in the persistent resource.
    bool HasConstantFilter() const { return description.FilterDesc.Flags != TensorFlags::None; }
};

template <class Tensor>
ConvolutionShape ShapeOfConvolution(const ConvolutionDesc<Tensor>& description) {
    const ConvolutionAttributes& attributes = description.Attributes;
    return {.type = attributes.Precision,
            .input = ConvTensor::Of(description.InputDesc),
            .filter = ConvTensor::Of(description.FilterDesc),
            .output = ConvTensor::Of(description.OutputDesc),
            .stride = ConvAxesOf(attributes.Stride),
            .dilation = ConvAxesOf(attributes.Dilation),
            .startPadding = ConvAxesOf(attributes.StartPadding),
            .endPadding = ConvAxesOf(attributes.EndPadding)};
}
// Takes a result of ImportConvolutionDesc. Throws if CheckConvolutionSizes refuses it.
ConvolutionRecord PrepareConvolutionDesc(const ConvolutionCreateDesc& description);

// The memory that a variant needs besides the application's tensors.
struct ConvMemoryNeeds {
    u64 maskBytes = 0;
    bool winogradParamsNeeded = false;
    u64 transformedInputBytes = 0;
    u64 preparedFilterBytes = 0;  // 0: the main kernel reads the filter in the order in which it is given
};

// Where the parts of a convolution's two resources lie. Every kernel's offsets and the sizes that the
// application is told come from here.
//
//   persistent: mask, managed bias, Winograd's parameters, constant filter
//   temporary:  transformed input, reordered filter that is not constant
//
// Offsets count elements of the tensors' type. Those of a bias or filter that is read from the application's
// own buffer are 0.
struct ConvMemoryLayout {
    u32 biasDestOffset = 0;
    u32 winogradParamsOffset = 0;
    u32 filterOffset = 0;
    u64 persistentBytes = 0;
    u64 temporaryBytes = 0;
};
// Throws DXGI_ERROR_UNSUPPORTED if a resource would reach 4 GiB.
ConvMemoryLayout LayOutConvolutionMemory(const ConvolutionRecord& record, const ConvMemoryNeeds& needs);

}  // namespace BRIVO

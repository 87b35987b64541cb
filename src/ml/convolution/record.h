#pragma once

#include "ml/convolution/description.h"
#include "ml/convolution/shape.h"

namespace BRIVO {

// A description that kernels can be chosen for, and what follows from it whichever is chosen.
struct ConvolutionRecord {
    ConvolutionCreateDesc description;
    ConvolutionShape shape;
    bool paddedInputNeeded;  // some window has pixels that are not the input's, or may have

    bool HasBias() const { return description.BiasDesc.IsPresent(); }
    // Kernels without a pitch for the bias need this.
    bool HasPackedBiasOrNone() const {
        return !HasBias() || description.BiasDesc.Stride[Axis::Channel] == 1 ||
               description.BiasDesc.Size[Axis::Channel] == 1;
    }
    // It is prepared once and kept in the persistent resource.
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
// Takes what ImportConvolutionDesc gives. Throws when the sizes disagree or are too large for kernels.
ConvolutionRecord PrepareConvolutionDesc(const ConvolutionCreateDesc& description);

// What a variant keeps beside the application's tensors.
struct ConvMemoryNeeds {
    u64 maskBytes = 0;
    bool winogradParamsNeeded = false;
    u64 transformedInputBytes = 0;
    u64 preparedFilterBytes = 0;  // 0: the main kernel reads the filter in the order in which it is given
};

// Where it is kept. All kernels and the sizes that the application is told go by this one record.
//
//   persistent: mask, managed bias, Winograd's parameters, constant filter
//   temporary:  transformed input, reordered filter that is not constant
//
// Offsets count elements of the tensors' type, and are 0 for what lies in a resource of its own.
struct ConvMemoryLayout {
    u32 biasDestOffset = 0;
    u32 winogradParamsOffset = 0;
    u32 filterOffset = 0;
    u64 persistentBytes = 0;
    u64 temporaryBytes = 0;
};
// Refuses what kernels could not reach.
ConvMemoryLayout LayOutConvolutionMemory(const ConvolutionRecord& record, const ConvMemoryNeeds& needs);

}  // namespace BRIVO

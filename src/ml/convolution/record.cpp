#include "ml/convolution/record.h"

#include <limits>

#include "ml/convolution/input_passes.h"
#include "ml/persistent_layout.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace Spatial;

bool DecideConvolutionInputPadding(const ConvolutionShape& shape) {
    const ConvDimensions& stride = shape.input.stride;
    return !DoWindowsFitInput(shape, {stride[Channel] / stride[Height], stride[Height]});
}

// Takes the larger of two sizes: if rows overlap, the elements may reach further than `TensorMaxExtent`.
u64 BytesOfKeptCopy(const TensorShape& tensor) {
    return std::max(TensorMaxExtent(tensor), TensorSpanInElements(tensor)) *
           TensorDataTypeSize(tensor.DataType);
}

}  // namespace

ConvolutionRecord PrepareConvolutionDesc(const ConvolutionCreateDesc& description) {
    ThrowIfFailed(CheckConvolutionSizes(description));
    const ConvolutionShape shape = ShapeOfConvolution(description);
    return {description, shape, DecideConvolutionInputPadding(shape)};
}

ConvMemoryLayout LayOutConvolutionMemory(const ConvolutionRecord& record, const ConvMemoryNeeds& needs) {
    const auto& [input, filter, bias, output, attributes] = record.description;
    const TensorDataType type = attributes.Precision;
    ConvMemoryLayout layout{.temporaryBytes = base::AlignUp(needs.transformedInputBytes, sizeof(u32))};
    PersistentLayout persistent;
    persistent.Reserve(needs.maskBytes, type);
    if (bias.IsManaged()) layout.biasDestOffset = persistent.Reserve(BytesOfKeptCopy(bias), type);
    if (needs.winogradParamsNeeded)
        layout.winogradParamsOffset = persistent.Reserve(sizeof(WinogradParamConstants), type);

    const u64 reordered = needs.preparedFilterBytes;
    if (record.HasConstantFilter()) {
        layout.filterOffset = persistent.Reserve(reordered != 0 ? reordered : BytesOfKeptCopy(filter), type);
    } else if (reordered != 0) {
        layout.filterOffset = static_cast<u32>(layout.temporaryBytes / TensorDataTypeSize(type));
        layout.temporaryBytes += reordered;
    }
    layout.persistentBytes = persistent.Bytes();
    RefuseUnless(layout.temporaryBytes <= std::numeric_limits<u32>::max());
    return layout;
}

}  // namespace BRIVO

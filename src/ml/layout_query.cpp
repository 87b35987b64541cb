#include "ml/layout_query.h"

namespace BRIVO {

TensorLayoutRequirements DefaultRequirements(const TensorShape& tensor, const MlHardware& hardware) {
    TensorLayoutRequirements requirements{.DimensionCount = OperatorDimensions,
                                          .PhysicalSizeInElements = 1,
                                          .BaseAlignmentInBytes = hardware.tensorAlignment,
                                          .StrideAlignment = {1, 1, 1, 1}};
    requirements.SetStrides(StrideRule::Any);
    // The physical size counts only dimensions with a stride. Most tensors of a query have none.
    for (std::size_t i = 0; i < tensor.Dimensions(); ++i) {
        if (tensor.Stride[i] != 0) requirements.PhysicalSizeInElements *= tensor.Size[i];
    }
    return requirements;
}

}  // namespace BRIVO

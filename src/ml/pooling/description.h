#pragma once

#include "ml/creation_request.h"
#include "ml/layout_query.h"
#include "ml/parameters.h"

namespace BRIVO {

enum class PoolingFunction : u64 { Average, L2, Maximum };

struct PoolingAttributes {
    PoolingFunction Function;
    TensorDataType Precision;
    PerSpatialAxis Stride;
    PerSpatialAxis WindowSize;
    PerSpatialAxis StartPadding;
    PerSpatialAxis EndPadding;
    u64 DimensionCount;  // only the spatial dimensions
    u64 BindFlags;
};

// The number of cells from the start of a row of `count` windows to its end.
inline u64 ReachOfWindows(const PoolingAttributes& attributes, std::size_t spatial, u64 count) {
    return (count - 1) * attributes.Stride[spatial] + attributes.WindowSize[spatial];
}

template <class Tensor>
struct PoolingDesc {
    Tensor InputDesc;
    Tensor OutputDesc;
    PoolingAttributes Attributes;

    TensorList<Tensor, 2> Tensors() const { return {&InputDesc, &OutputDesc}; }
};
using PoolingCreateDesc = PoolingDesc<MetaCommandTensorDesc>;
using PoolingQueryDesc = PoolingDesc<MetaCommandQueryTensorDesc>;

struct LegacyPoolingCreateDesc {
    PoolingFunction Function;
    LegacyTensorDesc InputDesc;
    LegacyTensorDesc OutputDesc;
    TensorDataType Precision;
    PerSpatialAxis Stride;
    PerSpatialAxis WindowSize;
    PerSpatialAxis StartPadding;
    PerSpatialAxis EndPadding;
    u64 DimensionCount;
    u64 BindFlags;
};
static_assert(PackedSize<PoolingCreateDesc>() == 448 && PackedSize<PoolingQueryDesc>() == 336 &&
              PackedSize<LegacyPoolingCreateDesc>() == 352);

extern const OperatorParameters PoolingParameters, LegacyPoolingParameters;

// Returns the application's description, converted from the older form if it came with the first GUID, and
// with missing strides filled in. Throws if the driver does not support it.
PoolingCreateDesc ImportPoolingDesc(const CreationRequest& request);

HRESULT ValidatePoolingDesc(const PoolingCreateDesc& pooling, const MlHardware& hardware);
HRESULT QueryPoolingLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO

#pragma once

#include "ml/activation.h"
#include "ml/creation_request.h"
#include "ml/layout_query.h"
#include "ml/parameters.h"

// Mean-variance normalization.

namespace BRIVO {

#pragma pack(push, 4)
struct MvnAttributes {
    TensorDataType Precision;
    u64 CrossChannel;
    u64 NormalizeVariance;
    f32 Epsilon;
    MetaCommandOptionalActivation Activation;
    u64 BindFlags;
};
#pragma pack(pop)

template <class Tensor>
struct MvnDesc {
    Tensor InputDesc;
    OptionalTensor<Tensor> ScaleDesc;
    OptionalTensor<Tensor> BiasDesc;
    Tensor OutputDesc;
    MvnAttributes Attributes;

    TensorList<Tensor, 4> Tensors() const {
        return {&InputDesc, ScaleDesc.OrNull(), BiasDesc.OrNull(), &OutputDesc};
    }
};
using MvnCreateDesc = MvnDesc<MetaCommandTensorDesc>;
using MvnQueryDesc = MvnDesc<MetaCommandQueryTensorDesc>;
static_assert(PackedSize<MvnCreateDesc>() == 716 && PackedSize<MvnQueryDesc>() == 492);

extern const OperatorParameters MvnParameters;

// Returns the application's description with all strides filled in. Throws if the driver does not support it.
MvnCreateDesc ImportMvnDesc(const CreationRequest& request);

HRESULT ValidateMvnDesc(const MvnCreateDesc& mvn, const MlHardware& hardware);
HRESULT ValidateMvnMetaCommand(const MvnQueryDesc& mvn, const MlHardware& hardware);
HRESULT QueryMvnLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO

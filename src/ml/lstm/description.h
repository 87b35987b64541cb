#pragma once

#include "ml/activation.h"
#include "ml/creation_request.h"
#include "ml/layout_query.h"
#include "ml/parameters.h"

namespace BRIVO {

enum class LstmDirection : u64 { Forward, Backward, Bidirectional };

// Each direction has one activation for the gates, one for the candidate state, and one for the cell's state
// when it is output.
inline constexpr u32 LstmActivationsOfDirection = 3;

#pragma pack(push, 4)
struct LstmAttributes {
    TensorDataType Precision;
    MetaCommandActivation Activation[2 * LstmActivationsOfDirection];
    LstmDirection Direction;
    f32 ClipThreshold;
    u64 UseClipThreshold;
    u64 CoupleInputForget;
    u64 BindFlags;
};
#pragma pack(pop)

inline constexpr std::size_t LstmTensorCount = 11;

template <class Tensor>
struct LstmDesc {
    Tensor InputDesc;
    Tensor WeightDesc;
    Tensor RecurrenceDesc;
    OptionalTensor<Tensor> BiasDesc;
    OptionalTensor<Tensor> HiddenInitDesc;
    OptionalTensor<Tensor> CellMemInitDesc;
    OptionalTensor<Tensor> SequenceLengthsDesc;
    OptionalTensor<Tensor> PeepholeDesc;
    OptionalTensor<Tensor> SingleOutputDesc;
    OptionalTensor<Tensor> SequenceOutputDesc;
    OptionalTensor<Tensor> CellSingleOutputDesc;
    LstmAttributes Attributes;

    TensorList<Tensor, LstmTensorCount> Tensors() const {
        return {&InputDesc,
                &WeightDesc,
                &RecurrenceDesc,
                BiasDesc.OrNull(),
                HiddenInitDesc.OrNull(),
                CellMemInitDesc.OrNull(),
                SequenceLengthsDesc.OrNull(),
                PeepholeDesc.OrNull(),
                SingleOutputDesc.OrNull(),
                SequenceOutputDesc.OrNull(),
                CellSingleOutputDesc.OrNull()};
    }
};
using LstmCreateDesc = LstmDesc<MetaCommandTensorDesc>;
using LstmQueryDesc = LstmDesc<MetaCommandQueryTensorDesc>;
static_assert(PackedSize<LstmCreateDesc>() == 1964 && PackedSize<LstmQueryDesc>() == 1348);

extern const OperatorParameters LstmParameters;

// Returns the application's description with all strides filled in. Throws if the driver does not support it.
LstmCreateDesc ImportLstmDesc(const CreationRequest& request);

HRESULT ValidateLstmDesc(const LstmCreateDesc& lstm, const MlHardware& hardware);
HRESULT ValidateLstmMetaCommand(const LstmQueryDesc& lstm, const MlHardware& hardware);
HRESULT QueryLstmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO

#include "ml/lstm/description.h"

namespace BRIVO {

namespace {

bool ValidateLstmAttributes(const LstmAttributes& attributes) {
    return attributes.Precision == TensorDataType::Float32 && attributes.BindFlags == 0;
}

// The rules of both creation and the query.
template <class Tensor>
bool IsSupportedAtAll(const LstmDesc<Tensor>& lstm, const MlHardware& hardware) {
    const auto isSupported = [&](const Tensor& tensor) {
        const bool holdsLengths = &tensor == &lstm.SequenceLengthsDesc;
        return tensor.DataType == (holdsLengths ? TensorDataType::Uint32 : TensorDataType::Float32) &&
               IsFourDimensional(tensor) && !HasRefusedStrides(tensor);
    };
    return hardware.HasModernRenderCore() && ValidateLstmAttributes(lstm.Attributes) &&
           AllTensors(lstm.Tensors(), isSupported);
}

// Execution takes the number of directions from the weights, and reads the hidden state back from an output.
bool CanBeRecorded(const LstmCreateDesc& lstm) {
    const LstmDirection direction = lstm.Attributes.Direction;
    return direction <= LstmDirection::Bidirectional &&
           lstm.WeightDesc.Size[Axis::Channel] == (direction == LstmDirection::Bidirectional ? 2 : 1) &&
           (lstm.SequenceOutputDesc.IsPresent() || lstm.SingleOutputDesc.IsPresent());
}

struct LstmLayoutRules {
    using Description = LstmQueryDesc;
    static constexpr auto Validate = ValidateLstmMetaCommand;

    const Description& lstm;
    const MlHardware& hardware;

    // The layouts of absent tensors count too.
    LayoutSupport Judge(const LayoutCandidate<LstmTensorCount>& candidate,
                        RequirementsOfTensors<LstmTensorCount>&, bool) const {
        return SupportIf(std::ranges::count(candidate, TensorLayout::Nchw) == LstmTensorCount);
    }
};

}  // namespace

HRESULT ValidateLstmDesc(const LstmCreateDesc& lstm, const MlHardware& hardware) {
    const auto isSupported = [](const TensorShape& tensor) {
        return IsNchw(tensor) && !tensor.IsManaged() && IsTensorAddressable(tensor);
    };
    return SupportedIf(IsSupportedAtAll(lstm, hardware) && AllTensors(lstm.Tensors(), isSupported) &&
                       !lstm.SequenceLengthsDesc.IsPresent() && !lstm.PeepholeDesc.IsPresent() &&
                       CanBeRecorded(lstm));
}

HRESULT ValidateLstmMetaCommand(const LstmQueryDesc& lstm, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(lstm, hardware));
}

HRESULT QueryLstmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<LstmLayoutRules>(data, hardware);
}

}  // namespace BRIVO

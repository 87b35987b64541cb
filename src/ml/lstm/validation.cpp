#include <limits>
#include <span>

#include "ml/lstm/shape.h"

namespace BRIVO {

namespace {

bool ValidateLstmAttributes(const LstmAttributes& attributes) {
    return attributes.Precision == TensorDataType::Float32 && attributes.BindFlags == 0 &&
           attributes.Direction <= LstmDirection::Bidirectional;
}

bool HasSizes(const TensorShape* tensor, const std::array<u64, OperatorDimensions>& sizes) {
    return tensor == nullptr || std::equal(sizes.begin(), sizes.end(), tensor->Size.begin());
}

template <class Tensor>
bool DoLstmSizesAgree(const LstmDesc<Tensor>& lstm, const LstmShape& shape) {
    const auto [steps, batch, inputs, cells, directions] = shape;
    const u64 gates = shape.Gates();
    const auto isState = [&](const OptionalTensor<Tensor>& tensor) {
        return HasSizes(tensor.OrNull(), {1, shape.directions, shape.batch, shape.cells});
    };
    return HasSizes(&lstm.InputDesc, {1, steps, batch, inputs}) &&
           HasSizes(&lstm.WeightDesc, {1, directions, gates, inputs}) &&
           HasSizes(&lstm.RecurrenceDesc, {1, directions, gates, cells}) &&
           (HasSizes(lstm.BiasDesc.OrNull(), {1, 1, directions, 2 * gates}) ||
            HasSizes(lstm.BiasDesc.OrNull(), {1, 1, directions, gates})) &&
           HasSizes(lstm.SequenceOutputDesc.OrNull(), {steps, directions, batch, cells}) &&
           isState(lstm.HiddenInitDesc) && isState(lstm.CellMemInitDesc) && isState(lstm.SingleOutputDesc) &&
           isState(lstm.CellSingleOutputDesc);
}

// A step reads the hidden state back from an output, so there must be one. Kernels address the temporary
// resource in 32 bits too.
template <class Tensor>
bool CanKernelsRunLstm(const LstmDesc<Tensor>& lstm) {
    const LstmShape shape(lstm);
    const std::span activations(lstm.Attributes.Activation, shape.directions * LstmActivationsOfDirection);
    return (lstm.SequenceOutputDesc.IsPresent() || lstm.SingleOutputDesc.IsPresent()) &&
           DoLstmSizesAgree(lstm, shape) &&
           shape.GateSumCount() + shape.StateCount() <= std::numeric_limits<i32>::max() &&
           std::ranges::none_of(activations, NeedsWholeRow, &MetaCommandActivation::Code);
}

// Checks the rules that creation and the query share.
template <class Tensor>
bool IsSupportedAtAll(const LstmDesc<Tensor>& lstm, const MlHardware& hardware) {
    const auto isSupported = [&](const Tensor& tensor) {
        const bool holdsLengths = &tensor == &lstm.SequenceLengthsDesc;
        return tensor.DataType == (holdsLengths ? TensorDataType::Uint32 : TensorDataType::Float32) &&
               IsFourDimensional(tensor) && !HasRefusedStrides(tensor) && !IsEmptyTensor(tensor) &&
               IsTensorAddressable(tensor);
    };
    return hardware.IsModernFamily() && ValidateLstmAttributes(lstm.Attributes) &&
           AllTensors(lstm.Tensors(), isSupported) && CanKernelsRunLstm(lstm);
}

struct LstmLayoutRules {
    using Description = LstmQueryDesc;
    static constexpr auto Validate = ValidateLstmMetaCommand;

    const Description& lstm;
    const MlHardware& hardware;

    // A candidate must have NCHW for absent tensors too.
    LayoutSupport Evaluate(const LayoutCandidate<LstmTensorCount>& candidate,
                           RequirementsOfTensors<LstmTensorCount>&, bool) const {
        return SupportIf(std::ranges::count(candidate, TensorLayout::Nchw) == LstmTensorCount);
    }
};

}  // namespace

HRESULT ValidateLstmDesc(const LstmCreateDesc& lstm, const MlHardware& hardware) {
    const auto isSupported = [](const TensorShape& tensor) { return IsNchw(tensor) && !tensor.IsManaged(); };
    return SupportedIf(IsSupportedAtAll(lstm, hardware) && AllTensors(lstm.Tensors(), isSupported) &&
                       !lstm.SequenceLengthsDesc.IsPresent() && !lstm.PeepholeDesc.IsPresent());
}

HRESULT ValidateLstmMetaCommand(const LstmQueryDesc& lstm, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(lstm, hardware));
}

HRESULT QueryLstmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<LstmLayoutRules>(data, hardware);
}

}  // namespace BRIVO

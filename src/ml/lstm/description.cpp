#include "ml/lstm/description.h"

namespace BRIVO {

namespace {

using namespace parameter;

constexpr ParameterField Attributes[] = {
    Integer("Precision"),        Record("Activation", ActivationFields, 6),
    Integer("Direction"),        Float("ClipThreshold"),
    Integer("UseClipThreshold"), Integer("CoupleInputForget"),
    Integer("BindFlags")};
constexpr ParameterField Creation[] = {
    Record("InputDesc", TensorFields),
    Record("WeightDesc", TensorFields),
    Record("RecurrenceDesc", TensorFields),
    Record("BiasDesc", OptionalTensorFields),
    Record("HiddenInitDesc", OptionalTensorFields),
    Record("CellMemInitDesc", OptionalTensorFields),
    Record("SequenceLengthsDesc", OptionalTensorFields),
    Record("PeepholeDesc", OptionalTensorFields),
    Record("SingleOutputDesc", OptionalTensorFields),
    Record("SequenceOutputDesc", OptionalTensorFields),
    Record("CellSingleOutputDesc", OptionalTensorFields),
    Record("Attributes", Attributes),
};
constexpr ParameterField Initialization[] = {InOut("InputResource"),
                                             InOut("WeightResource"),
                                             InOut("RecurrenceResource"),
                                             InOut("BiasResource"),
                                             InOut("HiddenInitResource"),
                                             InOut("CellMemInitResource"),
                                             InOut("SequenceLengthsResource"),
                                             InOut("PeepholeResource"),
                                             Persistent,
                                             Temporary};
constexpr ParameterField Execution[] = {In("InputResource"),
                                        In("WeightResource"),
                                        In("RecurrenceResource"),
                                        In("BiasResource"),
                                        In("HiddenInitResource"),
                                        In("CellMemInitResource"),
                                        In("SequenceLengthsResource"),
                                        In("PeepholeResource"),
                                        Out("SingleOutputResource"),
                                        Out("SequenceOutputResource"),
                                        Out("CellSingleOutputResource"),
                                        Persistent,
                                        Temporary};

}  // namespace

constinit const OperatorParameters LstmParameters{Creation, Initialization, Execution};

LstmCreateDesc ImportLstmDesc(const CreationRequest& request) {
    auto lstm = request.Read<LstmCreateDesc>();
    RefuseUnless(IsTensorStrideAligned(lstm.InputDesc) && IsTensorStrideAligned(lstm.SequenceOutputDesc));
    FillAllPackedStrides(lstm);
    ThrowIfFailed(ValidateLstmDesc(lstm, request.hardware));
    return lstm;
}

}  // namespace BRIVO

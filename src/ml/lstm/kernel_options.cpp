#include "ml/lstm/kernel_options.h"

#include <optional>

#include "ml/lstm/shape.h"
#include "ml/tensor_options.h"

namespace BRIVO {

namespace {

// Describes the input for the kernels, which treat its steps as features.
IndexedTensor AsSequence(const TensorShape& input) {
    const auto [size, pitch, offset] = IndexedTensor::Of(input);
    return {{size.x, 1, 1, size.y}, {pitch.x, pitch.batch, pitch.feature, pitch.y}};
}

// Describes states for the kernels, which treat their directions as y and their steps as features.
IndexedTensor AsStates(const TensorShape& states) {
    const auto [size, pitch, offset] = IndexedTensor::Of(states);
    return {{size.x, size.feature, size.batch, size.y}, {pitch.x, pitch.feature, pitch.batch, pitch.y}};
}

IndexedTensor AsOneState(const TensorShape& states) {
    IndexedTensor tensor = AsStates(states);
    tensor.size.feature = 1;
    return tensor;
}

IndexedTensor GateSumsOf(const LstmShape& shape) {
    const u64 gates = shape.Gates();
    return {{gates, 1, shape.directions, shape.batch}, {1, gates, gates, gates * shape.directions}};
}

// Returns the output from which the next step reads the hidden state. CellOutputOf does the same for the
// cells' state.
const TensorShape& HiddenOutputOf(const LstmCreateDesc& lstm) {
    return lstm.SequenceOutputDesc.IsPresent() ? lstm.SequenceOutputDesc : lstm.SingleOutputDesc;
}

IndexedTensor CellOutputOf(const LstmCreateDesc& lstm) {
    if (lstm.CellSingleOutputDesc.IsPresent()) return AsOneState(lstm.CellSingleOutputDesc);
    const LstmShape shape(lstm);
    const u64 ofOne = shape.directions * shape.cells;
    return {{shape.cells, shape.directions, 1, shape.batch},
            {1, shape.cells, ofOne, ofOne},
            shape.GateSumCount()};
}

std::optional<IndexedTensor> StateBefore(LstmStep step, const MetaCommandOptionalTensorDesc& initial,
                                         const IndexedTensor& output) {
    if (step == LstmStep::Later) return output;
    return initial.IsPresent() ? std::optional(AsOneState(initial)) : std::nullopt;
}

void DefineLstmTensor(BuildOptions& options, std::string_view name, const IndexedTensor& tensor) {
    using enum TensorOption;
    DefineIndexedTensor(options, name, tensor, {PlaneSize, FeatureCount, BatchCount, Pitches, Offset});
}

void DefineLstmActivations(BuildOptions& options, const LstmAttributes& attributes, u32 direction) {
    for (u32 i = 0; i < LstmActivationsOfDirection; ++i) {
        const MetaCommandActivation& activation =
            attributes.Activation[direction * LstmActivationsOfDirection + i];
        const std::string number = std::to_string(i + 1);
        options.Define("ACTIVATION_" + number + "_")
            .Append(ActivationFunctionName(activation.Code()))
            .Define("ACTIVATION" + number + "_ALPHA", activation.First)
            .Define("ACTIVATION" + number + "_BETA", activation.Second);
    }
}

// Describes the single output only if its pitches differ from those of the sequence output, which the kernel
// uses by default.
void DefineSingleOutput(BuildOptions& options, const LstmCreateDesc& lstm) {
    if (!lstm.SingleOutputDesc.IsPresent()) return;
    const IndexedTensor single = AsStates(lstm.SingleOutputDesc);
    if (single.pitch != AsStates(HiddenOutputOf(lstm)).pitch)
        DefineLstmTensor(options, "OUTPUT_SINGLE", single);
}

}  // namespace

std::string FormatLstmGemmKernelOptions(const LstmCreateDesc& lstm, LstmStep step) {
    const LstmShape shape(lstm);
    const TensorDataType type = lstm.InputDesc.DataType;
    const auto hidden = StateBefore(step, lstm.HiddenInitDesc, AsOneState(HiddenOutputOf(lstm)));
    BuildOptions options;
    DefineWorkGroupRow(options, LstmGroupWidth);
    DefineUnitType(options, type);
    DefineLstmTensor(options, "INPUT0", AsSequence(lstm.InputDesc));
    DefineLstmTensor(options, "WEIGHTS", IndexedTensor::Of(lstm.WeightDesc));
    DefineLstmTensor(options, "RECURRENT", IndexedTensor::Of(lstm.RecurrenceDesc));
    DefineLstmTensor(options, "OUTPUT", GateSumsOf(shape));
    options.Define("BIAS_TERM", lstm.BiasDesc.IsPresent()).Define("HIDDEN_TERM", hidden.has_value());
    if (hidden) DefineLstmTensor(options, "HIDDEN", *hidden);
    if (lstm.BiasDesc.IsPresent()) DefineLstmTensor(options, "BIAS", IndexedTensor::Of(lstm.BiasDesc));
    options.Define("SIZE", shape.inputs);
    DefineOutputLayout(options, GetTensorLayout(lstm.InputDesc));
    DefineElementTypes(options, {"UNIT", "INPUT0", "WEIGHTS", "RECURRENT", "BIAS", "OUTPUT", "HIDDEN"}, type);
    return options.Text();
}

std::string FormatLstmEltKernelOptions(const LstmCreateDesc& lstm, LstmStep step, u32 direction) {
    const LstmShape shape(lstm);
    const LstmAttributes& attributes = lstm.Attributes;
    const TensorDataType type = lstm.InputDesc.DataType;
    const auto cell = StateBefore(step, lstm.CellMemInitDesc, CellOutputOf(lstm));
    BuildOptions options;
    DefineWorkGroupRow(options, LstmGroupWidth);
    DefineUnitType(options, type);
    DefineLstmActivations(options, attributes, direction);
    DefineLstmTensor(options, "INPUT0", GateSumsOf(shape));
    options.Define("GEMM_OFFSET_I", LstmShape::InputGate * shape.cells)
        .Define("GEMM_OFFSET_F", LstmShape::ForgetGate * shape.cells)
        .Define("GEMM_OFFSET_Z", LstmShape::CandidateGate * shape.cells)
        .Define("GEMM_OFFSET_O", LstmShape::OutputGate * shape.cells);
    DefineLstmTensor(options, "OUTPUT", AsStates(HiddenOutputOf(lstm)));
    DefineSingleOutput(options, lstm);
    DefineLstmTensor(options, "OUTPUT_CELL", CellOutputOf(lstm));
    options.Define("OUTPUT_SEQUENCE_ENABLED", lstm.SequenceOutputDesc.IsPresent())
        .Define("OUTPUT_SINGLE_ENABLED", lstm.SingleOutputDesc.IsPresent())
        .Define("CELL_TERM", cell.has_value())
        .Define("INPUT_FORGET", attributes.CoupleInputForget != 0)
        .Define("USE_CLIP_THRESHOLD", attributes.UseClipThreshold != 0);
    if (cell) DefineLstmTensor(options, "CELL", *cell);
    if (attributes.UseClipThreshold != 0) {
        options.Define("POS_CLIP_THRESHOLD", attributes.ClipThreshold)
            .Define("NEG_CLIP_THRESHOLD", -attributes.ClipThreshold);
    }
    DefineOutputLayout(options, GetTensorLayout(lstm.InputDesc));
    DefineElementTypes(options, {"UNIT", "INPUT0", "OUTPUT"}, type);
    return options.Text();
}

}  // namespace BRIVO

#include "ml/lstm/lstm_meta_command.h"

#include "ml/lstm/kernels.h"
#include "ml/surface_list.h"

namespace BRIVO {

namespace {

// The indices of the resources in the parameter list of an execution. The list of an initialization begins
// with the same inputs.
struct LstmResource {
    enum : u8 {
        Input,
        Weight,
        Recurrence,
        Bias,
        HiddenInit,
        CellMemInit,
        SequenceLengths,
        Peephole,
        SingleOutput,
        SequenceOutput,
        CellSingleOutput,
        Persistent,
        Temporary,
    };
};

ThreadGroups GroupsOverRows(u64 width, u64 rows) {
    return {base::DivideUp(static_cast<u32>(width), LstmGroupWidth), static_cast<u32>(rows)};
}

u64 LstmTensorBytes(const MetaCommandTensorDesc& tensor) {
    return std::max(TensorDenseBytes(tensor), TensorSpanBytes(tensor));
}

// For an absent tensor, returns the size that follows from its description, although that may hold anything.
u64 LstmTensorBytes(const MetaCommandOptionalTensorDesc& tensor) {
    return tensor.IsPresent() ? LstmTensorBytes(*tensor.OrNull()) : TensorDenseBytes(tensor);
}

}  // namespace

struct LstmMetaCommand::StepSurfaces {
    SurfaceList gemm;
    SurfaceList elementWise;
};

LstmMetaCommand::LstmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const CreationRequest& request)
    : MetaCommand(parameters),
      lstm_(ImportLstmDesc(request)),
      shape_(lstm_),
      gemmGroups_(GroupsOverRows(shape_.Gates(), shape_.batch)),
      elementWiseGroups_(GroupsOverRows(shape_.cells, shape_.batch)) {
    BuildLstmKernels(device);
}

void LstmMetaCommand::BuildLstmKernels(Device& device) {
    using enum LstmStep;
    gemm_ = {BuildLstmGemmKernel(device, lstm_, First), BuildLstmGemmKernel(device, lstm_, Later)};
    for (u32 direction = 0; direction < shape_.directions; ++direction) {
        elementWise_[direction] = {BuildEtlGemmKernel(device, lstm_, First, direction),
                                   BuildEtlGemmKernel(device, lstm_, Later, direction)};
    }
}

HRESULT LstmMetaCommand::ReleaseKernels() {
    auto& [one, other] = elementWise_;
    return ReleaseMlKernels({&gemm_.first, &gemm_.later, &one.first, &one.later, &other.first, &other.later});
}

RequiredSizes LstmMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    using At = LstmResource;
    RequiredSizes sizes{LstmTensorBytes(lstm_.InputDesc),           LstmTensorBytes(lstm_.WeightDesc),
                        LstmTensorBytes(lstm_.RecurrenceDesc),      LstmTensorBytes(lstm_.BiasDesc),
                        LstmTensorBytes(lstm_.HiddenInitDesc),      LstmTensorBytes(lstm_.CellMemInitDesc),
                        LstmTensorBytes(lstm_.SequenceLengthsDesc), LstmTensorBytes(lstm_.PeepholeDesc)};
    if (stage == ddi::MetaCommandStage::Initialization) return sizes;
    sizes[At::SingleOutput] = LstmTensorBytes(lstm_.SingleOutputDesc);
    sizes[At::SequenceOutput] = LstmTensorBytes(lstm_.SequenceOutputDesc);
    sizes[At::CellSingleOutput] = LstmTensorBytes(lstm_.CellSingleOutputDesc);
    sizes[At::Persistent] = TensorDenseBytes(lstm_.InputDesc);  // no kernel uses it
    const u64 states = lstm_.CellSingleOutputDesc.IsPresent() ? 0 : shape_.StateCount();
    sizes[At::Temporary] = (shape_.GateSumCount() + states) * TensorDataTypeSize(lstm_.InputDesc.DataType);
    return sizes;
}

void LstmMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    RequireInputsBound(resources);
    BeginMetaCommandRecording(list);
    RecordStep(list, SurfacesOf(LstmStep::First, resources), 0);
    const StepSurfaces later = SurfacesOf(LstmStep::Later, resources);
    for (u32 step = 1; step < shape_.steps; ++step) RecordStep(list, later, step);
}

void LstmMetaCommand::RequireInputsBound(MetaCommandResources resources) const {
    const auto tensors = lstm_.Tensors();  // in the order of their resources
    for (std::size_t i = LstmResource::Input; i <= LstmResource::CellMemInit; ++i) {
        if (tensors[i] != nullptr) resources.RequireBound(i);
    }
}

LstmMetaCommand::StepSurfaces LstmMetaCommand::SurfacesOf(LstmStep step,
                                                          MetaCommandResources resources) const {
    using At = LstmResource;
    const bool isFirst = step == LstmStep::First, hasSequence = lstm_.SequenceOutputDesc.IsPresent();
    const u32 gateSums = resources[At::Temporary];
    const u32 hiddenOutput = resources[hasSequence ? At::SequenceOutput : At::SingleOutput];
    const u32 cellOutput =
        resources[lstm_.CellSingleOutputDesc.IsPresent() ? At::CellSingleOutput : At::Temporary];
    const bool hasHidden = !isFirst || lstm_.HiddenInitDesc.IsPresent();
    const bool hasCell = !isFirst || lstm_.CellMemInitDesc.IsPresent();

    StepSurfaces surfaces;
    surfaces.gemm.Add(resources[At::Input])
        .Add(resources[At::Weight])
        .AddIf(lstm_.BiasDesc.IsPresent(), resources[At::Bias])
        .AddIf(hasHidden, resources[At::Recurrence])
        .AddIf(hasHidden, isFirst ? resources[At::HiddenInit] : hiddenOutput)
        .Add(gateSums);
    surfaces.elementWise.Add(gateSums)
        .AddIf(hasSequence, resources[At::SequenceOutput])
        .AddIf(lstm_.SingleOutputDesc.IsPresent(), resources[At::SingleOutput])
        .Add(cellOutput)
        .AddIf(hasCell, isFirst ? resources[At::CellMemInit] : cellOutput);
    return surfaces;
}

void LstmMetaCommand::RecordStep(CommandList& list, const StepSurfaces& surfaces, u32 step) const {
    for (u32 direction = 0; direction < shape_.directions; ++direction) {
        const bool isBackward = direction != 0 || lstm_.Attributes.Direction == LstmDirection::Backward;
        const u32 element = isBackward ? static_cast<u32>(shape_.steps) - 1 - step : step;
        // Only the sequence output keeps more than one hidden state.
        const bool readsSequence = step != 0 && lstm_.SequenceOutputDesc.IsPresent();
        const u32 elementBefore = isBackward ? element + 1 : element - 1;

        const u32 gemmConstants[] = {element, readsSequence ? elementBefore : 0, direction};
        const bool followsOthers = step != 0 || direction != 0;
        RecordMlKernelDispatch(list, gemm_.ForStep(step),
                               {surfaces.gemm.All(), gemmConstants, gemmGroups_, followsOthers});
        const u32 elementWiseConstants[] = {element, direction};
        RecordMlKernelDispatch(list, elementWise_[direction].ForStep(step),
                               {.surfaces = surfaces.elementWise.All(),
                                .constants = elementWiseConstants,
                                .groups = elementWiseGroups_,
                                .flushBefore = true});
    }
}

}  // namespace BRIVO

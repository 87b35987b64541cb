#include "ml/convolution/convolution_meta_command.h"

#include "base/table.h"
#include "cmdlist/command_list.h"
#include "ml/copy_kernel.h"

namespace BRIVO {

namespace {

// The indices of the resources in the parameter lists of the two stages.
struct AtInitialization {
    static constexpr u8 Filter = 1, Bias = 2, Persistent = 3;
    static constexpr u8 LegacyPersistent = 0;
};
struct AtExecution {
    static constexpr u8 Input = 0, Filter = 1, Bias = 2, Output = 3, Persistent = 4, Temporary = 5;
};

void RecordMetaCommandKernel(CommandList& list, const ConvolutionPass& pass,
                             std::initializer_list<u32> surfaces) {
    RecordMlKernelDispatch(list, pass.kernel, {surfaces, pass.constants, pass.groups});
}

}  // namespace

ConvolutionMetaCommand::ConvolutionMetaCommand(const OperatorParameters& parameters, Device& device,
                                               const CreationRequest& request)
    : MetaCommand(parameters),
      record_(PrepareConvolutionDesc(ImportConvolutionDesc(request))),
      kernels_(BuildConvMetaCommandKernel(device, record_, request.hardware)) {
    if (CopiesFilter() || record_.description.BiasDesc.IsManaged())
        copyKernel_ = PrepareTensorCopyKernel(device, record_.shape.type);
    BuildConvolutionBindings();
}

void ConvolutionMetaCommand::BuildConvolutionBindings() {
    preparedFilter_ = record_.HasConstantFilter()       ? AtExecution::Persistent
                      : kernels_.weightReorder.Exists() ? AtExecution::Temporary
                                                        : AtExecution::Filter;
    const u8 bias = record_.description.BiasDesc.IsManaged() ? AtExecution::Persistent : AtExecution::Bias;
    const auto resourceOf = [&](ConvSurface surface) -> std::optional<u8> {
        switch (surface) {
            case ConvSurface::Input:
                return kernels_.inputTransform.Exists() ? AtExecution::Temporary : AtExecution::Input;
            case ConvSurface::Filter:
                return preparedFilter_;
            case ConvSurface::Bias:
                return record_.HasBias() ? std::optional(bias) : std::nullopt;
            case ConvSurface::BiasOrNull:
                return bias;
            case ConvSurface::Output:
                return AtExecution::Output;
            case ConvSurface::Setup:
                return kernels_.setup.Exists() ? std::optional(AtExecution::Persistent) : std::nullopt;
        }
        return std::nullopt;
    };
    for (const ConvSurface surface : kernels_.surfaces) {
        if (const auto resource = resourceOf(surface)) resourceOfSurface_.push_back(*resource);
    }
}

RequiredSizes ConvolutionMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    const ConvolutionCreateDesc& convolution = record_.description;
    const u64 input = TensorSpanBytes(convolution.InputDesc),
              filter = TensorSpanBytes(convolution.FilterDesc);
    const u64 bias = OptionalSpanBytes(convolution.BiasDesc), persistent = kernels_.memory.persistentBytes;
    if (stage == ddi::MetaCommandStage::Execution) {
        return {input,      filter,
                bias,       TensorSpanBytes(convolution.OutputDesc),
                persistent, kernels_.memory.temporaryBytes};
    }
    if (IsLegacy()) return {persistent};
    return {input, filter, bias, persistent};
}

void ConvolutionMetaCommand::RecordFilterPreparation(CommandList& list, u32 filter, u32 destination) const {
    if (!CopiesFilter()) return RecordMetaCommandKernel(list, kernels_.weightReorder, {filter, destination});
    RecordTensorCopy(list, copyKernel_, record_.description.FilterDesc, filter, destination,
                     kernels_.memory.filterOffset);
}

void ConvolutionMetaCommand::Initialize(CommandList& list, MetaCommandResources resources) const {
    const auto& [input, filter, bias, output, attributes] = record_.description;
    const u32 persistent =
        resources[IsLegacy() ? AtInitialization::LegacyPersistent : AtInitialization::Persistent];
    if (bias.IsManaged() || filter.IsManaged() || kernels_.setup.Exists()) BeginMetaCommandRecording(list);
    if (bias.IsManaged()) {
        RecordTensorCopy(list, copyKernel_, bias, resources[AtInitialization::Bias], persistent,
                         kernels_.memory.biasDestOffset);
    }
    if (filter.IsManaged()) RecordFilterPreparation(list, resources[AtInitialization::Filter], persistent);
    if (kernels_.setup.Exists()) RecordMetaCommandKernel(list, kernels_.setup, {persistent});
    // The persistent resource may be a new one, so a static filter has to be prepared again.
    const u32 initialization = ++initialization_;
    if (filter.IsManaged()) filterPreparedFor_->store(initialization, std::memory_order_relaxed);
}

bool ConvolutionMetaCommand::IsFilterPrepared(const CommandList& list, u32 initialization) const {
    return filterPreparedFor_->load(std::memory_order_relaxed) == initialization ||
           base::Contains(list.state.submissionNotes, SubmissionNote{filterPreparedFor_, initialization});
}

void ConvolutionMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    BeginMetaCommandRecording(list);
    const u32 initialization = initialization_.load(std::memory_order_relaxed);
    // An execution without a bound filter relies on an initialization or another execution to prepare it.
    // That may be recorded later, as long as it runs first.
    const bool preparesFilter = preparedFilter_ != AtExecution::Filter &&
                                resources.IsBound(AtExecution::Filter) &&
                                !IsFilterPrepared(list, initialization);
    if (preparesFilter)
        RecordFilterPreparation(list, resources[AtExecution::Filter], resources[preparedFilter_]);
    const bool transformsInput = kernels_.inputTransform.Exists();
    if (transformsInput)
        RecordMetaCommandKernel(list, kernels_.inputTransform,
                                {resources[AtExecution::Input], resources[AtExecution::Temporary]});

    std::array<u32, MlKernel::MaxSurfaces> surfaces;
    const std::size_t count = resourceOfSurface_.size();
    for (std::size_t i = 0; i < count; ++i) surfaces[i] = resources[resourceOfSurface_[i]];
    const ConvolutionPass& main = kernels_.main;
    RecordMlKernelDispatch(
        list, main.kernel,
        {{surfaces.data(), count}, main.constants, main.groups, preparesFilter || transformsInput});
    if (preparesFilter && record_.HasConstantFilter())
        list.state.submissionNotes.push_back({filterPreparedFor_, initialization});
}

HRESULT ConvolutionMetaCommand::ReleaseKernels() {
    return ReleaseMlKernels({&kernels_.main.kernel, &kernels_.weightReorder.kernel,
                             &kernels_.inputTransform.kernel, &copyKernel_, &kernels_.setup.kernel});
}

}  // namespace BRIVO

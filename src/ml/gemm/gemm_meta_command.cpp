#include "ml/gemm/gemm_meta_command.h"

#include "ml/copy_kernel.h"

namespace BRIVO {

namespace {

// The places of the resources in the lists of the two stages.
struct AtInitialization {
    enum : u8 { A, B, C, Persistent };
};
struct AtExecution {
    enum : u8 { A, B, C, Output, Persistent };
};

}  // namespace

GemmMetaCommand::GemmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const CreationRequest& request)
    : MetaCommand(parameters), gemm_(ImportGemmDesc(request)), persistent_(LayOutManagedOperands(gemm_)) {
    BuildGemmMetaCommandKernel(device);
    if (persistent_.bytes != 0) copyKernel_ = PrepareTensorCopyKernel(device, gemm_.Attributes.Precision);
}

// A GEMV kernel goes before a tiled one, most of whose work-items would have nothing to do.
void GemmMetaCommand::BuildGemmMetaCommandKernel(Device& device) {
    if (const auto gemv = SelectMlKernelSource(gemm_)) {
        Take(device, *gemv, BuildGemmEpilogueOptions);
        ChooseSurfaces(gemv->swapsOperands);
        return;
    }
    const auto tiled = SelectGemmGenericKernel(gemm_, GemmUse::MetaCommand);
    RefuseUnless(tiled.has_value());
    Take(device, *tiled, FormatGemmKernelOptions);
    ChooseSurfaces(false);
}

template <class Choice, class FormatOptions>
void GemmMetaCommand::Take(Device& device, const Choice& choice, FormatOptions format) {
    kernel_ = MlKernel(device, choice.code, MlKernel::KeyOf(gemm_), [&] { return format(choice.options); });
    groups_ = choice.groups;
    base::Store<decltype(choice.constants)>(constants_.data(), 0, choice.constants);
    constantCount_ = sizeof choice.constants / sizeof(u32);
}

void GemmMetaCommand::ChooseSurfaces(bool swapsOperands) {
    const auto add = [&](const auto& tensor, u8 ownResource) {
        resourceOfSurface_[surfaceCount_++] = tensor.IsManaged() ? u8{AtExecution::Persistent} : ownResource;
    };
    add(gemm_.ADesc, AtExecution::A);
    add(gemm_.BDesc, AtExecution::B);
    if (gemm_.CDesc.IsPresent()) add(gemm_.CDesc, AtExecution::C);
    add(gemm_.OutputDesc, AtExecution::Output);
    if (swapsOperands) std::swap(resourceOfSurface_[0], resourceOfSurface_[1]);
}

RequiredSizes GemmMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    const u64 a = TensorSpanBytes(gemm_.ADesc), b = TensorSpanBytes(gemm_.BDesc),
              c = OptionalSpanBytes(gemm_.CDesc);
    if (stage == ddi::MetaCommandStage::Execution)
        return {a, b, c, TensorSpanBytes(gemm_.OutputDesc), persistent_.bytes};
    if (&Parameters() == &LegacyGemmParameters) return {persistent_.bytes};
    return {a, b, c, persistent_.bytes};
}

void GemmMetaCommand::Initialize(CommandList& list, MetaCommandResources resources) const {
    if (persistent_.bytes == 0) return;
    BeginMetaCommandRecording(list);
    const auto keep = [&](const auto& tensor, u8 source, u32 offset) {
        if (!tensor.IsManaged()) return;
        RecordTensorCopy(list, copyKernel_, tensor, resources[source],
                         resources[AtInitialization::Persistent], offset);
    };
    keep(gemm_.CDesc, AtInitialization::C, persistent_.c);
    keep(gemm_.ADesc, AtInitialization::A, persistent_.a);
    keep(gemm_.BDesc, AtInitialization::B, persistent_.b);
}

void GemmMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    std::array<u32, 4> surfaces;
    for (std::size_t i = 0; i < surfaces.size(); ++i) surfaces[i] = resources[resourceOfSurface_[i]];
    BeginMetaCommandRecording(list);
    RecordMlKernelDispatch(list, kernel_,
                           {{surfaces.data(), surfaceCount_}, {constants_.data(), constantCount_}, groups_});
}

}  // namespace BRIVO

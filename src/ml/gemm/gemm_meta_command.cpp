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

// `TensorSpanBytes` of one that has been accepted.
u64 BytesOfOperand(const TensorShape& tensor) {
    u64 elements = 1;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < OperatorDimensions; ++i) elements += (tensor.Size[i] - 1) * tensor.Stride[i];
    return elements * (tensor.DataType == TensorDataType::Float16 ? 2 : 4);
}

}  // namespace

GemmMetaCommand::GemmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const CreationRequest& request)
    : GemmMetaCommand(parameters, device, ImportGemmDesc(request)) {}

GemmMetaCommand::GemmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const GemmCreateDesc& gemm)
    : MetaCommand(parameters),
      bytesOfOperand_{BytesOfOperand(gemm.ADesc), BytesOfOperand(gemm.BDesc),
                      gemm.CDesc.IsPresent() ? BytesOfOperand(gemm.CDesc) : 0,
                      BytesOfOperand(gemm.OutputDesc)} {
    const GemmPersistentLayout layout = LayOutManagedOperands(gemm);
    BuildGemmMetaCommandKernel(device, gemm);
    if (layout.bytes != 0) {
        managed_.reset(
            new ManagedOperands{gemm, layout, PrepareTensorCopyKernel(device, gemm.Attributes.Precision)});
    }
}

// A GEMV kernel goes before a tiled one, most of whose work-items would have nothing to do.
void GemmMetaCommand::BuildGemmMetaCommandKernel(Device& device, const GemmCreateDesc& gemm) {
    if (const auto gemv = SelectMlKernelSource(gemm)) {
        Take(device, gemm, *gemv, BuildGemmEpilogueOptions);
        ChooseSurfaces(gemm, gemv->swapsOperands);
        return;
    }
    const auto tiled = SelectGemmGenericKernel(gemm, GemmUse::MetaCommand);
    RefuseUnless(tiled.has_value());
    Take(device, gemm, *tiled, FormatGemmKernelOptions);
    ChooseSurfaces(gemm, false);
}

template <class Choice, class FormatOptions>
void GemmMetaCommand::Take(Device& device, const GemmCreateDesc& gemm, const Choice& choice,
                           FormatOptions format) {
    kernel_.Build(device, choice.code, MlKernel::KeyOf(gemm), [&] { return format(choice.options); });
    groups_ = choice.groups;
    base::Store<decltype(choice.constants)>(constants_.data(), 0, choice.constants);
    constantCount_ = sizeof choice.constants / sizeof(u32);
}

void GemmMetaCommand::ChooseSurfaces(const GemmCreateDesc& gemm, bool swapsOperands) {
    const auto add = [&](const auto& tensor, u8 ownResource) {
        resourceOfSurface_[surfaceCount_++] = tensor.IsManaged() ? u8{AtExecution::Persistent} : ownResource;
    };
    add(gemm.ADesc, AtExecution::A);
    add(gemm.BDesc, AtExecution::B);
    if (gemm.CDesc.IsPresent()) add(gemm.CDesc, AtExecution::C);
    add(gemm.OutputDesc, AtExecution::Output);
    if (swapsOperands) std::swap(resourceOfSurface_[0], resourceOfSurface_[1]);
}

RequiredSizes GemmMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    const auto [a, b, c, output] = bytesOfOperand_;
    const u64 persistent = managed_ != nullptr ? managed_->layout.bytes : 0;
    if (stage == ddi::MetaCommandStage::Execution) return {a, b, c, output, persistent};
    if (&Parameters() == &LegacyGemmParameters) return {persistent};
    return {a, b, c, persistent};
}

void GemmMetaCommand::Initialize(CommandList& list, MetaCommandResources resources) const {
    if (managed_ == nullptr) return;
    BeginMetaCommandRecording(list);
    const auto keep = [&](const auto& tensor, u8 source, u32 offset) {
        if (!tensor.IsManaged()) return;
        RecordTensorCopy(list, managed_->copyKernel, tensor, resources[source],
                         resources[AtInitialization::Persistent], offset);
    };
    keep(managed_->gemm.CDesc, AtInitialization::C, managed_->layout.c);
    keep(managed_->gemm.ADesc, AtInitialization::A, managed_->layout.a);
    keep(managed_->gemm.BDesc, AtInitialization::B, managed_->layout.b);
}

void GemmMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    std::array<u32, 4> surfaces;
    for (std::size_t i = 0; i < surfaces.size(); ++i) surfaces[i] = resources[resourceOfSurface_[i]];
    BeginMetaCommandRecording(list);
    RecordMlKernelDispatch(list, kernel_,
                           {{surfaces.data(), surfaceCount_}, {constants_.data(), constantCount_}, groups_});
}

}  // namespace BRIVO

#include "ml/gemm/gemm_meta_command.h"

#include "ml/copy_kernel.h"
#include "ml/persistent_layout.h"

namespace BRIVO {

namespace {

// The indices of the resources in the parameter lists of the two stages.
struct AtInitialization {
    enum : u8 { A, B, C, Persistent };
};
struct AtExecution {
    enum : u8 { A, B, C, Output, Persistent };
};

}  // namespace

GemmMetaCommand::PersistentOperands GemmMetaCommand::PersistentOperands::Of(const GemmCreateDesc& gemm) {
    PersistentLayout layout;
    const auto place = [&](const auto& tensor) {
        return tensor.IsManaged() ? layout.Reserve(TensorSpanBytes(tensor), tensor.DataType) : 0;
    };
    const u32 c = place(gemm.CDesc), a = place(gemm.ADesc), b = place(gemm.BDesc);
    return {{a, b, c}, layout.Bytes()};
}

GemmMetaCommand::GemmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const CreationRequest& request)
    : GemmMetaCommand(parameters, device, ImportGemmDesc(request)) {}

GemmMetaCommand::GemmMetaCommand(const OperatorParameters& parameters, Device& device,
                                 const GemmCreateDesc& gemm)
    : MetaCommand(parameters),
      bytesOfOperand_{TensorSpanBytes(gemm.ADesc), TensorSpanBytes(gemm.BDesc), OptionalSpanBytes(gemm.CDesc),
                      TensorSpanBytes(gemm.OutputDesc)} {
    const PersistentOperands layout = PersistentOperands::Of(gemm);
    BuildGemmMetaCommandKernel(device, gemm, layout.offsets);
    if (layout.bytes != 0) {
        managed_.reset(
            new ManagedOperands{gemm, layout, PrepareTensorCopyKernel(device, gemm.Attributes.Precision)});
    }
}

// Uses a GEMV kernel if one supports the product: most work-items of a tiled kernel would have nothing to do.
void GemmMetaCommand::BuildGemmMetaCommandKernel(Device& device, const GemmCreateDesc& gemm,
                                                 const PerOperand& offsets) {
    if (auto gemv = SelectMlKernelSource(gemm)) {
        gemv->constants.offsets = offsets;
        if (gemv->swapsOperands) std::swap(gemv->constants.offsets.a, gemv->constants.offsets.b);
        Take(device, gemm, *gemv, BuildGemmEpilogueOptions);
        ChooseSurfaces(gemm, gemv->swapsOperands);
        return;
    }
    auto tiled = SelectGemmGenericKernel(gemm, GemmUse::MetaCommand);
    RefuseUnless(tiled.has_value());
    tiled->constants.offsets = offsets;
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
    const PerOperand& offsets = managed_->layout.offsets;
    keep(managed_->gemm.CDesc, AtInitialization::C, offsets.c);
    keep(managed_->gemm.ADesc, AtInitialization::A, offsets.a);
    keep(managed_->gemm.BDesc, AtInitialization::B, offsets.b);
}

void GemmMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    std::array<u32, 4> surfaces;
    for (std::size_t i = 0; i < surfaces.size(); ++i) surfaces[i] = resources[resourceOfSurface_[i]];
    BeginMetaCommandRecording(list);
    RecordMlKernelDispatch(list, kernel_,
                           {{surfaces.data(), surfaceCount_}, {constants_.data(), constantCount_}, groups_});
}

}  // namespace BRIVO

#include "ml/mvn/mvn_meta_command.h"

#include "core/device.h"
#include "ml/copy_kernel.h"
#include "ml/kernels/kernel_texts.h"
#include "ml/surface_list.h"

namespace BRIVO {

MvnMetaCommand::MvnMetaCommand(const OperatorParameters& parameters, Device& device,
                               const CreationRequest& request)
    : MetaCommand(parameters), mvn_(ImportMvnDesc(request)), persistent_(LayOutManagedTensors(mvn_)) {
    if (persistent_.bytes != 0) copyKernel_ = PrepareTensorCopyKernel(device, mvn_.Attributes.Precision);
    BuildMvnMetaCommandKernel(device);
}

void MvnMetaCommand::BuildMvnMetaCommandKernel(Device& device) {
    const std::span<const u8> key = MlKernel::KeyOf(mvn_).first(PackedSize<MvnCreateDesc>());
    kernel_ = MlKernel(device, kernel_text::mvn_gpu_bfyx_opt(), key, [&] {
        return FormatMvnKernelOptions(mvn_, persistent_, SelectMvnKernelVariant(mvn_, device.switches));
    });
    groups_ = {1, static_cast<u32>(mvn_.OutputDesc.Size[Axis::Batch] * mvn_.OutputDesc.Size[Axis::Channel])};
}

// For an absent tensor, returns the size that follows from its description, although that may hold anything.
RequiredSizes MvnMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    const u64 input = TensorSpanBytes(mvn_.InputDesc), scale = TensorSpanBytes(mvn_.ScaleDesc),
              bias = TensorSpanBytes(mvn_.BiasDesc);
    if (stage == ddi::MetaCommandStage::Initialization) return {input, scale, bias, persistent_.bytes};
    return {input, scale, bias, TensorSpanBytes(mvn_.OutputDesc), persistent_.bytes};
}

void MvnMetaCommand::Initialize(CommandList& list, MetaCommandResources resources) const {
    enum { Input, Scale, Bias, Persistent };
    if (persistent_.bytes == 0) return;
    BeginMetaCommandRecording(list);
    const auto keep = [&](const MetaCommandOptionalTensorDesc& tensor, u32 source, u32 offset) {
        if (tensor.IsManaged())
            RecordTensorCopy(list, copyKernel_, tensor, source, resources[Persistent], offset);
    };
    keep(mvn_.BiasDesc, resources[Bias], persistent_.bias);
    keep(mvn_.ScaleDesc, resources[Scale], persistent_.scale);
}

void MvnMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    enum { Input, Scale, Bias, Output, Persistent };
    resources.RequireBound(Input);
    resources.RequireBound(Output);
    SurfaceList surfaces;
    surfaces.Add(resources[Input])
        .Add(resources[Output])
        .AddIf(mvn_.BiasDesc.IsPresent(), resources[mvn_.BiasDesc.IsManaged() ? Persistent : Bias])
        .AddIf(mvn_.ScaleDesc.IsPresent(), resources[mvn_.ScaleDesc.IsManaged() ? Persistent : Scale]);
    BeginMetaCommandRecording(list);
    RecordMlKernelDispatch(list, kernel_, {surfaces.All(), {}, groups_});
}

}  // namespace BRIVO

#include "ml/pooling/pooling_meta_command.h"

#include "core/adapter.h"
#include "core/device.h"
#include "ml/kernels/kernel_texts.h"
#include "ml/plugin_kernel.h"
#include "ml/surface_list.h"

namespace BRIVO {

PoolingMetaCommand::PoolingMetaCommand(const OperatorParameters& parameters, Device& device,
                                       const CreationRequest& request)
    : MetaCommand(parameters), pooling_(ImportPoolingDesc(request)) {
    BuildPoolingMetaCommandKernel(device, request.hardware);
}

void PoolingMetaCommand::BuildPoolingMetaCommandKernel(Device& device, const MlHardware& hardware) {
    PluginMemoryHolder query(device.adapter.plugin);
    if (const siblings::QnetKernelAlt* offered = SelectPoolingPluginKernel(pooling_, hardware, query)) {
        kernel_ = BuildPluginKernel(device, *offered);
        groups_ = PluginGroupsOf(*offered);
        isPluginKernel_ = true;
        return;
    }
    const PoolingKernelChoice choice = SelectGenericPoolingKernel(pooling_);
    kernel_ = MlKernel(device, kernel_text::pooling_gpu(), MlKernel::KeyOf(pooling_),
                       [&] { return FormatPoolingKernelOptions(pooling_, choice); });
    groups_ = choice.groups;
}

RequiredSizes PoolingMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage stage) const {
    const u64 input = TensorSpanBytes(pooling_.InputDesc);
    if (stage == ddi::MetaCommandStage::Execution) return {input, TensorSpanBytes(pooling_.OutputDesc)};
    if (&Parameters() == &LegacyPoolingParameters) return {};
    return {input};
}

void PoolingMetaCommand::Execute(CommandList& list, MetaCommandResources resources) const {
    enum { Input, Output };
    constexpr u32 NullSurface = 0;  // the plug-in's kernels have a parameter between input and output
    resources.RequireBound(Input);
    resources.RequireBound(Output);
    SurfaceList surfaces;
    surfaces.Add(resources[Input]).AddIf(isPluginKernel_, NullSurface).Add(resources[Output]);
    BeginMetaCommandRecording(list);
    RecordMlKernelDispatch(list, kernel_, {surfaces.All(), {}, groups_});
}

}  // namespace BRIVO

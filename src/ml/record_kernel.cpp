#include "ml/record_kernel.h"

#include "cmdlist/command_list.h"
#include "core/adapter.h"
#include "ml/kernels/ml_kernel.h"

namespace BRIVO {

namespace {

using KernelState = MlKernel::DispatchState;

// Returns where the argument is written. Throws if the kernel has no such parameter: a kernel of the plug-in
// may have fewer than the operator passes.
u8* PlaceOf(const KernelState& kernel, u8* arguments, std::size_t argument, std::size_t size) {
    if (argument >= kernel.argumentCount || kernel.argumentOffsets[argument] + size > kernel.argumentBytes)
        throw Exception(E_FAIL);
    return arguments + kernel.argumentOffsets[argument];
}

// Writes a block with the kernel's arguments and its payload. Returns the block's GPU address.
u32 WriteMetaCommandRootConstants(CommandList& list, const KernelState& kernel,
                                  const MlKernelDispatch& dispatch) {
    const CommandSpace block =
        list.memory.constants.Reserve(kernel.argumentBytes + kernel.payload.size(), 64);
    std::memset(block.cpu, 0, kernel.argumentBytes);
    for (std::size_t i = 0; i < dispatch.surfaces.size(); ++i)
        base::Store<u32>(PlaceOf(kernel, block.cpu, i, sizeof(u32)), 0,
                         dispatch.surfaces[i] << BindlessShift);
    if (const std::size_t size = dispatch.constants.size_bytes(); size != 0)
        std::memcpy(PlaceOf(kernel, block.cpu, dispatch.surfaces.size(), size), dispatch.constants.data(),
                    size);
    if (!kernel.payload.empty())
        std::memcpy(block.cpu + kernel.argumentBytes, kernel.payload.data(), kernel.payload.size());
    return static_cast<u32>(block.gpuAddress);
}

void SelectPipelineFor(const ComputeKernel& kernel, CommandList& list) {
    list.state.selection.SelectPipeline(kernel.Mode(), list.streams[BufferKind::MachineLearning],
                                        list.device.switches);
    list.state.metaCommandKernels.Forget();
}

// Emits the kernel's descriptor. Returns its index, by which the walker command refers to the kernel.
u32 BindMlKernelComputeState(CommandList& list, const ComputeKernel& kernel) {
    return list.state.metaCommandKernels.EmitComputeState(
        kernel, {list.streams[BufferKind::MachineLearning], list.memory.dynamicState, list.device.switches,
                 list.device.PostSyncAddress()});
}

// Tells the instrumentation tool of the dispatch. The tool may replace the kernel with one of its own.
[[gnu::noinline]] u32 BindInstrumented(CommandList& list, const MlKernel& kernel) {
    ComputeKernel commands = kernel.State().commands;
    if (const auto substitute = InstrumentDispatch(list, kernel.KernelId()))
        commands.descriptor.Set(KernelDescriptor::Code, *substitute);
    return BindMlKernelComputeState(list, commands);
}

}  // namespace

void BeginMetaCommandRecording(CommandList& list) {
    list.SwitchCommandBuffer(BufferKind::MachineLearning);
    list.state.hasMetaCommands = true;
}

void RecordMlKernelDispatch(CommandList& list, const MlKernel& kernel, const MlKernelDispatch& dispatch) {
    assert(kernel.IsBuilt() && list.streams.Selected() == &list.streams[BufferKind::MachineLearning]);
    const KernelState& state = kernel.State();
    CommandBuffer& buffer = list.streams[BufferKind::MachineLearning];
    if (state.commands.Mode() != list.state.selection.Selected()) SelectPipelineFor(state.commands, list);
    const u32 constants = WriteMetaCommandRootConstants(list, state, dispatch);
    const u32 number = list.device.adapter.instrumentation.IsAttached()
                           ? BindInstrumented(list, kernel)
                           : BindMlKernelComputeState(list, state.commands);

    if (dispatch.flushBefore) {
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::DataFlush |
                                           CmdPipeFlush::TextureInvalidate};
    }
    using Walker = CmdComputeWalker;
    const Walker& prepared = state.commands.walker;
    Walker* walker = EmitComputeWalker(buffer, prepared, list.device.switches);
    const auto patch = [&](Walker::Field field, u32 value) {
        walker->dwords[field.dword] = field.Replace(prepared.dwords[field.dword], value);
    };
    patch(Walker::Kernel, number);
    patch(Walker::IndirectData, constants);
    patch(Walker::GroupsX, dispatch.groups.x);
    patch(Walker::GroupsY, dispatch.groups.y);
    patch(Walker::GroupsZ, dispatch.groups.z);
}

}  // namespace BRIVO

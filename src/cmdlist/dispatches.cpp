#include "cmdlist/dispatches.h"

#include "cmdlist/command_list.h"
#include "cmdlist/compute_bindings.h"
#include "core/adapter.h"

namespace BRIVO {

namespace {

void CopyRegisters(std::span<const u8> from, u8* to) {
    for (std::size_t i = 0; i < from.size(); i += RegisterBytes)
        std::memcpy(to + i, from.data() + i, RegisterBytes);
}

// The kernel reads its constants when the list runs, so every change goes into a new block.
void EmitComputeRootArguments(CommandList& list, const KernelConstants& constants) {
    const std::span<const u8> values = list.state.ArgumentsOf(PipelineKind::Compute).Values();
    const CommandSpace block =
        list.memory.constants.Reserve(constants.argumentBytes + constants.rest.size(), 64);
    u8* rest = block.cpu + constants.argumentBytes;
    CopyArguments(values.first(std::min<std::size_t>(values.size(), constants.argumentBytes)), block.cpu);
    CopyRegisters(constants.rest, rest);
    if (constants.heapAddress)
        base::Store<u64>(rest, *constants.heapAddress, ViewHeapAddress(list.state.heaps));
    DispatchState& state = list.state.dispatches;
    state.indirectData = IndirectDataOf(state.walker, block.gpuAddress);
}

// An injected kernel's descriptor depends on the root arguments, so each change of these loads a new
// descriptor: earlier dispatches keep theirs.
[[gnu::noinline]] void ApplyInjectedKernel(CommandList& list, const ComputePipelineState& pipeline) {
    DispatchState& state = list.state.dispatches;
    const ComputeKernel bound = BuildComputeBindings(list, pipeline);
    const u32 number = LoadComputeKernel(list, bound, pipeline.mode);
    state.pipeline = nullptr;  // so that the next change of any kind calls this function again
    state.walker = bound.walker;
    state.walker.Set(CmdComputeWalker::Kernel, number);
    state.indirectData = bound.walker.dwords[CmdComputeWalker::IndirectData.dword];
}

[[gnu::noinline]] void EmitComputePipelineState(CommandList& list, const ComputePipelineState& pipeline) {
    DispatchState& state = list.state.dispatches;
    state.swapsGroupCounts = pipeline.swapsGroupCounts;
    if (pipeline.compiled.bindings) [[unlikely]]
        return ApplyInjectedKernel(list, pipeline);
    const u32 number = LoadComputeKernel(list, pipeline.kernel, pipeline.mode);
    state.pipeline = &pipeline;
    state.walker = pipeline.kernel.walker;
    state.walker.Set(CmdComputeWalker::Kernel, number);
    EmitComputeRootArguments(list, pipeline.constants);
}

// Writes the compute state that has changed. Binding the same pipeline state again is no change.
void FlushDispatchState(CommandList& list, const ComputePipelineState& pipeline) {
    DirtyFlags& dirty = list.state.dirty;
    if (dirty.Any(Dirty::ComputeStateLost | Dirty::ComputeKernel) ||
        list.state.dispatches.pipeline != &pipeline) {
        EmitComputePipelineState(list, pipeline);
    } else if (dirty.Any(Dirty::ComputeArguments)) {
        EmitComputeRootArguments(list, pipeline.constants);
    }
    dirty.Clear(ReadByDispatches);
}

// Tells the instrumentation tool of the dispatch, and lets it run a kernel of its own instead.
[[gnu::noinline]] void Instrument(CommandList& list, const ComputePipelineState& pipeline) {
    const std::optional<u32> start = InstrumentDispatch(list, pipeline.serial);
    if (!start) return;
    // Loads the tool's code as one more kernel: earlier dispatches keep theirs, and the next one loads the
    // pipeline state's kernel again.
    ComputeKernel substitute =
        pipeline.compiled.bindings ? BuildComputeBindings(list, pipeline) : pipeline.kernel;
    substitute.descriptor.Set(KernelDescriptor::Code, *start);
    const u32 kernel = LoadComputeKernel(list, substitute, pipeline.mode);
    list.state.dispatches.walker.Set(CmdComputeWalker::Kernel, kernel);
}

// Whether every dispatch must do more than write its walker. If so, a dirty flag stays raised, so that no
// dispatch takes the short path.
bool NeedsMoreThanWalker(const Device& device) {
    return device.adapter.instrumentation.IsAttached() || device.switches.registerBracketAroundWalker ||
           device.switches.flushAfterWalker;
}

[[gnu::always_inline]] inline void Complete(CmdComputeWalker& walker, const DispatchState& state, u32 x,
                                            u32 y, u32 z) {
    if (state.swapsGroupCounts) std::swap(x, y);
    walker.dwords[CmdComputeWalker::IndirectData.dword] = state.indirectData;
    walker.Overwrite(CmdComputeWalker::GroupsX, x);
    walker.Overwrite(CmdComputeWalker::GroupsY, y);
    walker.Overwrite(CmdComputeWalker::GroupsZ, z);
}

// Out of line, so that a dispatch without changes need not save registers.
[[gnu::noinline, gnu::flatten]] void FlushAndDispatch(CommandList& list, u32 x, u32 y, u32 z) {
    const ComputePipelineState* pipeline = PrepareDispatch(list);
    if (pipeline == nullptr) return;
    if (list.device.adapter.instrumentation.IsAttached()) [[unlikely]]
        Instrument(list, *pipeline);

    const HardwareSwitches& switches = list.device.switches;
    CommandBuffer& buffer = list.streams[BufferKind::Compute];
    const DispatchState& state = list.state.dispatches;
    Complete(*EmitComputeWalker(buffer, state.walker, switches), state, x, y, z);
    EmitComputeStateFlushIfNeeded(buffer, pipeline->kernel.descriptor, switches);
}

}  // namespace

std::optional<u32> InstrumentDispatch(CommandList& list, u64 serial) {
    const Instrumentation& tool = list.device.adapter.instrumentation;
    const u64 number = ++list.state.callCount;
    tool.NotifyInstrumentationOfDraw(list.device, serial, list.identifier, number);
    return tool.SubstituteKernel(list.device, Instrumentation::ComputeKernelIdentifier(serial), serial,
                                 list.identifier, number);
}

u32 LoadComputeKernel(CommandList& list, const ComputeKernel& kernel, const PipelineSelectRecord& mode) {
    DirtyFlags& dirty = list.state.dirty;
    LoadedKernels& kernels = list.state.dispatches.kernels;
    // Raised first: if memory runs out below, the next dispatch loads its kernel again.
    dirty.Set(Dirty::ComputeKernel);
    CommandBuffer& buffer = EnterComputeBuffer(list, mode);
    if (dirty.Any(Dirty::ComputeStateLost)) kernels.Forget();
    dirty.Clear(Dirty::ComputeStateLost);
    return kernels.EmitComputeState(
        kernel, {buffer, list.memory.dynamicState, list.device.switches, list.device.PostSyncAddress()});
}

const ComputePipelineState* PrepareDispatch(CommandList& list, RootValues rootValues) {
    const PipelineState* bound = list.state.pipeline;
    if (bound == nullptr || bound->mode.kind != PipelineKind::Compute) return nullptr;
    const auto& pipeline = static_cast<const ComputePipelineState&>(
        bound->MayBeReplaced() ? SelectPipelineVariant(list, *bound, rootValues) : *bound);
    list.SwitchCommandBuffer(BufferKind::Compute);
    if (list.state.dirty.Any(ReadByDispatches)) FlushDispatchState(list, pipeline);
    if (bound->MayBeReplaced() || NeedsMoreThanWalker(list.device))
        list.state.dirty.Set(Dirty::ComputePipeline);
    return &pipeline;
}

void Dispatch(CommandList& list, u32 x, u32 y, u32 z) {
    if (x == 0 || y == 0 || z == 0) return;
    CommandBuffer& buffer = list.streams[BufferKind::Compute];
    if (list.state.dirty.Any(ReadByDispatches) || !buffer.HasRoom(sizeof(CmdComputeWalker)))
        return FlushAndDispatch(list, x, y, z);
    const DispatchState& state = list.state.dispatches;
    Complete(*new (buffer) CmdComputeWalker(state.walker), state, x, y, z);
}

void DispatchMesh(CommandList& list, u32 x, u32 y, u32 z) {
    if (x != 0 && y != 0 && z != 0) list.SwitchCommandBuffer(BufferKind::Graphics);
}

void DispatchRays(CommandList& list, const void*) {
    list.SwitchCommandBuffer(BufferKind::Compute);
}

}  // namespace BRIVO

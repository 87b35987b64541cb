#include "cmdlist/dispatches.h"

#include "cmdlist/command_list.h"
#include "cmdlist/compute_bindings.h"
#include "cmdlist/transfer/barriers.h"
#include "core/adapter.h"

namespace BRIVO {

namespace {

// Word by word: a wide load right after the narrow store of a single constant would have to wait for it.
void CopyArguments(std::span<const u8> from, u8* to) {
    for (std::size_t i = 0; i < from.size(); i += sizeof(u32))
        base::Store<u32>(to, i, base::Load<u32>(from.data(), i));
}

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
    if (constants.heapAddress) {
        const DescriptorHeap* views = list.state.heaps[ddi::DescriptorHeapType::Views];
        const u64 address = views != nullptr ? views->Storage().gpuAddress : 0;
        base::Store<u64>(rest, *constants.heapAddress, base::CanonicalAddress(address));
    }
    list.state.dispatches.constants = static_cast<u32>(block.gpuAddress);
}

// Its descriptor depends on the root arguments too, and earlier dispatches keep theirs.
[[gnu::noinline]] void ApplyInjectedKernel(CommandList& list, const ComputePipelineState& pipeline) {
    DispatchState& state = list.state.dispatches;
    const ComputeKernel bound = BuildComputeBindings(list, pipeline);
    const u32 number = LoadComputeKernel(list, bound, pipeline.mode);
    state.pipeline = nullptr;  // whatever changes next, all of this is done again
    state.walker = bound.walker;
    state.walker.Set(CmdComputeWalker::Kernel, number);
    state.constants = bound.walker.Get(CmdComputeWalker::IndirectData);
}

[[gnu::noinline]] void ApplyPipelineState(CommandList& list, const ComputePipelineState& pipeline) {
    DispatchState& state = list.state.dispatches;
    if (pipeline.compiled.bindings) [[unlikely]]
        return ApplyInjectedKernel(list, pipeline);
    const u32 number = LoadComputeKernel(list, pipeline.kernel, pipeline.mode);
    state.pipeline = &pipeline;
    state.walker = pipeline.kernel.walker;
    state.walker.Set(CmdComputeWalker::Kernel, number);
    EmitComputeRootArguments(list, pipeline.constants);
}

// Tells the GPU what it has yet to hear. A pipeline that was bound again since the last dispatch is no news.
void FlushDispatchState(CommandList& list, const ComputePipelineState& pipeline) {
    DirtyFlags& dirty = list.state.dirty;
    if (dirty.Any(Dirty::ComputeStateLost | Dirty::ComputeKernel) ||
        list.state.dispatches.pipeline != &pipeline) {
        ApplyPipelineState(list, pipeline);
    } else if (dirty.Any(Dirty::ComputeArguments)) {
        EmitComputeRootArguments(list, pipeline.constants);
    }
    dirty.Clear(ReadByDispatches);
}

// The instrumentation tool hears of the dispatch and may run a kernel of its own in it.
[[gnu::noinline]] void Instrument(CommandList& list, const ComputePipelineState& pipeline) {
    const std::optional<u32> start = InstrumentDispatch(list, pipeline.serial);
    if (!start) return;
    // Earlier dispatches keep their kernel, and the next one starts again with the pipeline's.
    ComputeKernel substitute =
        pipeline.compiled.bindings ? BuildComputeBindings(list, pipeline) : pipeline.kernel;
    substitute.descriptor.Set(KernelDescriptor::Code, *start);
    const u32 kernel = LoadComputeKernel(list, substitute, pipeline.mode);
    list.state.dispatches.walker.Set(CmdComputeWalker::Kernel, kernel);
}

}  // namespace

std::optional<u32> InstrumentDispatch(CommandList& list, u64 serial) {
    constexpr u32 Unchanged = ~0u;
    const siblings::VtrakEntries& tool = list.device.adapter.instrumentation.Tool();
    const u64 number = ++list.state.dispatchCount;
    if (tool.NotifyDraw != nullptr) tool.NotifyDraw(&list.device, serial, list.identifier, number);
    u32 start = Unchanged;
    if (tool.SubstituteKernel != nullptr) {
        tool.SubstituteKernel(&list.device, Instrumentation::ComputeKernelIdentifier(serial), serial, 0,
                              list.identifier, number, &start);
    }
    return start != Unchanged ? std::optional(start) : std::nullopt;
}

u32 LoadComputeKernel(CommandList& list, const ComputeKernel& kernel, const PipelineSelectRecord& mode) {
    DirtyFlags& dirty = list.state.dirty;
    LoadedKernels& kernels = list.state.dispatches.kernels;
    // First: should memory run out, nobody takes the halves of two kernels for one.
    dirty.Set(Dirty::ComputeKernel);
    CommandBuffer& buffer = EnterComputeBuffer(list, mode);
    if (dirty.Any(Dirty::ComputeStateLost)) kernels.Forget();
    dirty.Clear(Dirty::ComputeStateLost);
    return kernels.EmitComputeState(
        kernel, {buffer, list.memory.dynamicState, list.device.switches, list.device.PostSyncAddress()});
}

const ComputePipelineState* PrepareDispatch(CommandList& list) {
    FlushPendingBarriers(list);
    const PipelineState* bound = list.state.pipeline;
    if (bound == nullptr || bound->mode.kind != PipelineKind::Compute) return nullptr;
    const auto& pipeline = static_cast<const ComputePipelineState&>(*bound);
    list.SwitchCommandBuffer(BufferKind::Compute);
    if (list.state.dirty.Any(ReadByDispatches)) FlushDispatchState(list, pipeline);
    return &pipeline;
}

[[gnu::flatten]] void Dispatch(CommandList& list, u32 x, u32 y, u32 z) {
    if (x == 0 || y == 0 || z == 0) return;
    const ComputePipelineState* prepared = PrepareDispatch(list);
    if (prepared == nullptr) return;
    const ComputePipelineState& pipeline = *prepared;
    if (list.device.adapter.instrumentation.IsAttached()) [[unlikely]]
        Instrument(list, pipeline);

    const HardwareSwitches& switches = list.device.switches;
    CommandBuffer& buffer = list.streams[BufferKind::Compute];
    CmdComputeWalker* walker = EmitComputeWalker(buffer, list.state.dispatches.walker, switches);
    walker->Overwrite(CmdComputeWalker::IndirectData, list.state.dispatches.constants);
    walker->Overwrite(CmdComputeWalker::GroupsX, pipeline.isWide ? y : x);
    walker->Overwrite(CmdComputeWalker::GroupsY, pipeline.isWide ? x : y);
    walker->Overwrite(CmdComputeWalker::GroupsZ, z);
    if (switches.flushAfterWalker && !pipeline.kernel.descriptor.SharesBetweenThreads())
        new (buffer) CmdComputeStateFlush;
}

void DispatchMesh(CommandList& list, u32 x, u32 y, u32 z) {
    FlushPendingBarriers(list);
    if (x != 0 && y != 0 && z != 0) list.SwitchCommandBuffer(BufferKind::Graphics);
}

void DispatchRays(CommandList& list, const void*) {
    FlushPendingBarriers(list);
    list.SwitchCommandBuffer(BufferKind::Compute);
}

}  // namespace BRIVO

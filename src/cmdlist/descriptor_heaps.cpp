#include "cmdlist/descriptor_heaps.h"

#include <algorithm>

#include "cmdlist/command_list.h"
#include "core/adapter.h"
#include "gpu/commands/streamer.h"
#include "gpu/state_bases.h"
#include "gpu/surface_state.h"

namespace BRIVO {

namespace {

// Sets the heap in which shaders find views by their offset. The command cannot express the size of the
// largest heaps: their last few views are left out.
void SetViewHeap(CmdStateBases& bases, const InternalBuffer& storage) {
    constexpr u64 MaxViews = 1 << 20;
    bases.Change(CmdStateBases::BindlessSurfaceStates, storage.gpuAddress);
    const u64 views = std::min(storage.size / sizeof(SurfaceStateDescriptor), MaxViews);
    bases.Put(CmdStateBases::LastBindlessSurfaceState, static_cast<u32>(views - 1));
}

}  // namespace

void SetDescriptorHeaps(CommandList& list, u32 count, const HandleRecord* const* heaps) {
    if (count == 0) {
        list.state.areHeapsSaved = false;
        return;
    }
    BoundHeaps bound{};
    for (const HandleRecord* handle : std::span(Require(heaps), count)) {
        const auto& heap = ObjectFromHandle<const DescriptorHeap>(handle);
        bound[heap.Type()] = &heap;
    }
    BindDescriptorHeaps(list, bound);
}

void BindDescriptorHeaps(CommandList& list, const BoundHeaps& bound) {
    RecordingState& state = list.state;
    if (state.areHeapsSaved && bound == state.heaps) return;

    const HardwareSwitches& switches = list.device.switches;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    if (switches.flushBeforeStateBases && state.isPipelineCompute)
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush};

    CmdStateBases bases = EncodeStateBases(list.device.adapter.layoutModule.Caches());
    if (const DescriptorHeap* views = bound[ddi::DescriptorHeapType::Views])
        SetViewHeap(bases, views->Storage());
    new (buffer) CmdStateBases(bases);

    const bool isForKernels =
        list.streams.IsSelected(BufferKind::Compute) || list.streams.IsSelected(BufferKind::MachineLearning);
    u32 flags = CmdPipeFlush::StateInvalidate | CmdPipeFlush::TextureInvalidate;
    if (switches.stallOnHeapChange && isForKernels) flags |= CmdPipeFlush::Stall;
    new (buffer) CmdPipeFlush{.flags = flags};

    state.heaps = bound;
    state.areHeapsSaved = true;
    state.dirty.Set(Dirty::StageBlocks | Dirty::ComputeArguments);
}

}  // namespace BRIVO

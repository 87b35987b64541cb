#include "cmdlist/transfer/barriers.h"

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/second_level_batch.h"
#include "cmdlist/transfer/barrier_flushes.h"
#include "cmdlist/transfer/barrier_resolves.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using ddi::BarrierFlags;
using ddi::BarrierType;
using Request = BarrierFlushRequest;

// All that a split transition needs is done at its end.
template <class Barrier>
void ApplyTransition(CommandList& list, BarrierFlushTracker& tracker, const Barrier& barrier) {
    if ((barrier.flags & BarrierFlags::BeginOnly) != 0) return;
    const Resource& resource = ObjectFromHandle<Resource>(barrier.resource);
    tracker.EmitTransitionFlushes(barrier.stateBefore, barrier.stateAfter, resource.IsCpuVisible());
    if (resource.HasAuxiliary(AuxMask::HierarchicalDepth | AuxMask::FastClear | AuxMask::Lossless))
        [[unlikely]]
        tracker.isDepthWritten |= ResolveForTransition(list, resource, barrier.subresource,
                                                       barrier.stateBefore, barrier.stateAfter);
    if (barrier.stateAfter == ddi::ResourceState::Common) [[unlikely]] {
        QueuePasses(list, resource);
    } else if (barrier.stateBefore == ddi::ResourceState::Common) [[unlikely]] {
        UnqueuePasses(list, resource);
    }
}

void ApplyRanged(CommandList& list, BarrierFlushTracker& tracker, const ddi::ResourceBarrier& barrier) {
    const bool begins = (barrier.flags & BarrierFlags::EndOnly) == 0;
    const bool ends = (barrier.flags & BarrierFlags::BeginOnly) == 0;
    tracker.EmitBarrierFlushes(
        {(begins ? Request::FlushEverything : 0u) | (ends ? Request::InvalidateReads : 0u)});
    if (!begins && barrier.resource != nullptr)
        tracker.isDepthWritten |= ResolveAfterRange(list, ObjectFromHandle<Resource>(barrier.resource));
}

void ApplyResourceBarrier(CommandList& list, BarrierFlushTracker& tracker,
                          const ddi::ResourceBarrier& barrier) {
    if (barrier.type == BarrierType::Transition) [[likely]] {
        ApplyTransition(list, tracker, barrier);
    } else if (barrier.type == BarrierType::UnorderedAccess) {
        tracker.EmitBarrierFlushes({Request::FlushUnorderedAccess});
    } else if (barrier.type == BarrierType::Ranged) {
        ApplyRanged(list, tracker, barrier);
    }
}

void ApplyResourceBarrier(CommandList& list, BarrierFlushTracker& tracker,
                          const ddi::OlderResourceBarrier& barrier) {
    if (barrier.type == BarrierType::Transition) {
        ApplyTransition(list, tracker, barrier);
    } else if (barrier.type == BarrierType::UnorderedAccess) {
        tracker.EmitBarrierFlushes({Request::FlushUnorderedAccess});
    } else if (barrier.type == BarrierType::Aliasing) {
        tracker.EmitBarrierFlushes({Request::InvalidateReads | Request::FlushForCpu});
    }
}

template <class Barrier>
void ApplyBatch(CommandList& list, u32 count, const Barrier* barriers) {
    if (count == 0) return;
    list.GetCurrentCommandBuffer();  // selects one, even if no barrier writes a command
    BarrierFlushTracker tracker(list);
    for (const Barrier& barrier : std::span(Require(barriers), count))
        ApplyResourceBarrier(list, tracker, barrier);
    if (tracker.isDepthWritten) [[unlikely]]
        FlushDepth(list);
}

}  // namespace

[[gnu::flatten]] void ResourceBarrier(CommandList& list, u32 count, const ddi::ResourceBarrier* barriers) {
    if (list.secondLevelBatch != nullptr && count != 0) [[unlikely]]
        list.secondLevelBatch->TrackIndirectArgumentBarriers({Require(barriers), count});
    ApplyBatch(list, count, barriers);
}

void ResourceBarrier_v2(CommandList& list, u32 count, const ddi::OlderResourceBarrier* barriers) {
    if (!list.streams.IsSelected(BufferKind::Copy)) ApplyBatch(list, count, barriers);
}

}  // namespace BRIVO

#include "cmdlist/transfer/barrier_flushes.h"

#include "cmdlist/transfer/flushes.h"

namespace BRIVO {

u32 BarrierFlushTracker::Emit(CommandList& list, u32 needs) {
    const Device& device = list.device;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    if ((needs & Request::InvalidateReads) != 0) {
        EmitCsStall(buffer);
        EmitEmptyPipeFlushIfRequired(buffer, device.switches);
        EmitReadInvalidate(buffer);
    }
    if ((needs & Request::InvalidateVertexFetch) != 0)
        EmitVertexFetchInvalidate(buffer, device.switches, device.PostSyncAddress());
    constexpr u32 WriteFlushes =
        Request::FlushEverything | Request::FlushForCpu | Request::Writers | Request::StreamerReads;
    if ((needs & WriteFlushes) != 0) EmitFlushWithFenceWrite(device, buffer);
    if ((needs & Request::FlushUnorderedAccess) != 0) EmitDataCacheFlush(buffer);

    if ((needs & Request::FlushEverything) != 0) needs |= Request::Writers;
    return needs & ~(Request::FlushEverything | Request::StreamerReads);
}

}  // namespace BRIVO

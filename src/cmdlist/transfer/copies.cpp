#include "cmdlist/transfer/copies.h"

#include "blt/copy_buffer.h"
#include "cmdlist/transfer/barriers.h"
#include "cmdlist/transfer/recorder.h"
#include "resources/extension_request.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

template <auto Build, class Params>
void RecordCopy(CommandList& list, const Params& params) {
    KernelDispatchPackage package = BeginBuiltIn(list);
    EmitCopyFlushes(list);
    Build(params, package);
    EmitCopyFlushes(list);
}

}  // namespace

void CopyBufferRegion(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size) {
    const Resource& to = ObjectFromHandle<Resource>(destination.resource);
    const Resource& from = ObjectFromHandle<Resource>(source.resource);
    if (size == 0) return;
    FlushPendingBarriers(list);
    if (const ExtensionHeap* request = from.Extension()) return ProcessCopiedExtensionCall(*request->Pages());
    RecordCopy<BuildCopyKernelArgsFlag0Mode6>(
        list, BufferCopyParams{to, destination.offset, from, source.offset, size});
}

}  // namespace BRIVO

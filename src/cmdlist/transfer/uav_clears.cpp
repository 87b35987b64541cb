#include "cmdlist/transfer/uav_clears.h"

#include "blt/clear_uav.h"
#include "cmdlist/transfer/recorder.h"

namespace BRIVO {

namespace {

template <auto Build>
void ClearUnorderedAccessView(CommandList& list, u64 descriptor, const void* values, u32 rectCount,
                              const ddi::Rect* rects) {
    const ClearUavKernelParams clear{
        .view = base::Load<SurfaceStateDescriptor>(Require(reinterpret_cast<const u8*>(descriptor))),
        .values = base::Load<std::array<u32, 4>>(values),
        .rects = {rects, rects != nullptr ? rectCount : 0}};
    KernelDispatchPackage package = BeginBuiltIn(list);
    Build(clear, package);
    EmitClearFenceFlush(list);
}

}  // namespace

void ClearUnorderedAccessViewUint(CommandList& list, u64, u64 cpuDescriptor, Resource&, const u32* values,
                                  u32 rectCount, const ddi::Rect* rects) {
    ClearUnorderedAccessView<BuildClearUavKernelArgs>(list, cpuDescriptor, Require(values), rectCount, rects);
}

void ClearUnorderedAccessViewFloat(CommandList& list, u64, u64 cpuDescriptor, Resource&, const f32* values,
                                   u32 rectCount, const ddi::Rect* rects) {
    ClearUnorderedAccessView<BuildClearUavKernelArgsFloat>(list, cpuDescriptor, Require(values), rectCount,
                                                           rects);
}

}  // namespace BRIVO

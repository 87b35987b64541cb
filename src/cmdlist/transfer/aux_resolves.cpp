#include "cmdlist/transfer/aux_resolves.h"

#include "blt/resolve_aux.h"
#include "cmdlist/transfer/aux_state.h"
#include "cmdlist/transfer/recorder.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using ddi::AllSubresources;

SubresourceRange RangeOf(const Resource& texture, u32 subresource) {
    return subresource == AllSubresources ? SubresourceRange::All(texture.Layout())
                                          : SubresourceRange::One(texture.Layout(), subresource);
}

void OpenBracket(CommandList& list, const Resource& texture, AuxResolve what) {
    if (what.compression && what.fastClear) return EmitAuxStatePredicateOnAny(list, texture);
    if (what.compression) return EmitAuxStatePredicateOnFlag(list, texture);
    if (what.fastClear) return EmitAuxStatePredicateOnMarker(list, texture);
}

void CloseBracket(CommandList& list, const Resource& texture, AuxResolve what, bool isWholeResource) {
    if (what.compression && what.fastClear) return EmitAuxStateEndAny(list, texture, isWholeResource);
    if (what.compression) return EmitAuxStateEndFlag(list, texture, isWholeResource);
    if (what.fastClear) return EmitAuxStateEndMarker(list, texture, isWholeResource);
}

// Calls `discard` for each subresource of the region, but only in the first plane: the others have no
// auxiliary surfaces.
template <class Discard>  // void(u32 subresource)
void ForEachDiscarded(const Resource& texture, const ddi::DiscardRegion* region, Discard&& discard) {
    if (region == nullptr) return discard(AllSubresources);
    const u64 end = std::min<u64>(u64{region->firstSubresource} + region->subresourceCount,
                                  SubresourcesOfPlane(texture.Layout()));
    for (u32 subresource = region->firstSubresource; subresource < end; ++subresource) discard(subresource);
}

void DiscardCompression(CommandList& list, const Resource& texture, const ddi::DiscardRegion* region) {
    const bool keepsSome =
        region != nullptr &&
        (region->firstSubresource != 0 || region->subresourceCount < SubresourcesOfPlane(texture.Layout()));
    ForEachDiscarded(texture, keepsSome ? region : nullptr,
                     [&](u32 subresource) { ResolveAuxSurface(list, texture, subresource, {}); });
    // If some subresources are kept, the record must still say whether they are fast-cleared.
    if (keepsSome || texture.AuxStateAddress() == 0) return;
    list.state.dirty.Set(Dirty::ClearColors);
    EmitStoreZeroToResource(list, texture);
}

}  // namespace

void ResolveAuxSurface(CommandList& list, const Resource& texture, u32 subresource, AuxResolve what) {
    if (subresource != AllSubresources && subresource >= SubresourcesOfPlane(texture.Layout())) return;
    const bool isDiscard = !what.compression && !what.fastClear;
    const bool hasRecord = texture.AuxStateAddress() != 0;
    SubresourceRange range = RangeOf(texture, subresource);
    // With a record, only mip 0 is ever fast-cleared.
    if (what.fastClear && !what.compression && hasRecord) range.mipCount = 1;

    KernelDispatchPackage package = BeginBuiltIn(list);
    EmitFlushWithFenceWrite(list.device, package.commands);
    OpenBracket(list, texture, what);
    BuildResolveAuxSurfaceKernelArgs({.texture = texture,
                                      .range = range,
                                      .fullResolve = what.compression,
                                      .resetsRecord = isDiscard && subresource == AllSubresources,
                                      .isPredicated = hasRecord && !isDiscard},
                                     package);
    CloseBracket(list, texture, what,
                 subresource == AllSubresources || SubresourcesOfPlane(texture.Layout()) == 1);
    EmitFlushWithFenceWrite(list.device, package.commands);
}

void ExecuteDepthHizOp(CommandList& list, const Resource& texture, u32 subresource, DepthHizOp operation) {
    BuildDepthHizOpKernelArgs({texture, RangeOf(texture, subresource), operation}, list.device,
                              BeginBuiltIn(list, Dirty::RenderTargets).commands);
}

void DiscardResource(CommandList& list, const HandleRecord* handle, const ddi::DiscardRegion* region) {
    const auto* resource = ObjectIfCreated<const Resource>(Require(handle));
    // A discard of rectangles is only a hint, and ignored.
    if (resource == nullptr || (region != nullptr && region->rectCount != 0)) return;
    if (resource->HasAuxiliary(AuxMask::HierarchicalDepth)) {
        ForEachDiscarded(*resource, region, [&](u32 subresource) {
            ExecuteDepthHizOp(list, *resource, subresource, DepthHizOp::ResolveHierarchy);
        });
    }
    if (resource->GetHeap() != nullptr && resource->HasAuxiliary(AuxMask::FastClear | AuxMask::Lossless))
        DiscardCompression(list, *resource, region);
}

}  // namespace BRIVO

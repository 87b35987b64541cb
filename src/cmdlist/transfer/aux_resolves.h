#pragma once

#include "blt/depth_hiz.h"
#include "ddi/barriers.h"
#include "ddi/clears.h"

// Work that brings a texture and its auxiliary surface into line, for barriers, discards and presents. The
// application's predicate never skips it. A subresource may be ddi::AllSubresources.

namespace BRIVO {

class CommandList;

// What of a compressed render target is to be written out as plain pixels. With neither, its contents are
// discarded.
struct AuxResolve {
    bool compression = false;
    bool fastClear = false;
};

// The GPU skips it when the texture's AuxStateRecord says that there is none of that.
void ResolveAuxSurface(CommandList& list, const Resource& texture, u32 subresource, AuxResolve what);

// In front of a write through a view that would take the clear color for another one.
inline void ResolveFastClears(CommandList& list, const Resource& texture) {
    ResolveAuxSurface(list, texture, ddi::AllSubresources, {.fastClear = true});
}

void ExecuteDepthHizOp(CommandList& list, const Resource& texture, u32 subresource, DepthHizOp operation);

// The contents are of no more use, and the auxiliary surfaces may hold anything: this makes them valid.
// Without a region, it does so for all subresources.
void DiscardResource(CommandList& list, const HandleRecord* resource, const ddi::DiscardRegion* region);

}  // namespace BRIVO

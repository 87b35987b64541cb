#pragma once

#include "blt/depth_hiz.h"
#include "ddi/barriers.h"
#include "ddi/clears.h"

// Operations that make a texture and its auxiliary surfaces agree. The application's predicate never skips
// them. A subresource may be ddi::AllSubresources.

namespace BRIVO {

class CommandList;

// What of a compressed render target is to be written out as plain pixels. With neither, its contents are
// discarded.
struct AuxResolve {
    bool compression = false;
    bool fastClear = false;
};

// The GPU skips the resolve if the texture's AuxStateRecord says that there is nothing to write out.
void ResolveAuxSurface(CommandList& list, const Resource& texture, u32 subresource, AuxResolve what);

// Called before a write through a view of another format, which would interpret the clear color differently.
inline void ResolveFastClears(CommandList& list, const Resource& texture) {
    ResolveAuxSurface(list, texture, ddi::AllSubresources, {.fastClear = true});
}

void ExecuteDepthHizOp(CommandList& list, const Resource& texture, u32 subresource, DepthHizOp operation);

// Discards the contents of a resource. Its auxiliary surfaces may hold anything before, and are valid
// afterwards. Without a region, discards all subresources.
void DiscardResource(CommandList& list, const HandleRecord* resource, const ddi::DiscardRegion* region);

}  // namespace BRIVO

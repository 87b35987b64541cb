#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;
class Resource;

// Records the resolves that a transition needs for auxiliary surfaces. Call it after the barrier's flushes.
// If it returns true, call FlushDepth once, after the last barrier.
bool ResolveForTransition(CommandList& list, const Resource& resource, u32 subresource, u32 before,
                          u32 after);
// Records the resolves at the end of a ranged barrier, and returns the same as ResolveForTransition.
bool ResolveAfterRange(CommandList& list, const Resource& first);
// Writes the depth cache back to memory, where shaders may read next.
void FlushDepth(CommandList& list);

// Copy lists record no barrier after a copy, so the copy itself does the resolves that a barrier to the
// common state would need. Does nothing in other lists.
void ResolveAfterCopy(CommandList& list, const Resource& destination, u32 subresource);

}  // namespace BRIVO

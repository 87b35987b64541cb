#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;
class Resource;

// What a barrier needs of a resource with auxiliary surfaces, behind its flushes.
void ResolveForTransition(CommandList& list, const Resource& resource, u32 subresource, u32 before,
                          u32 after);
// A list for the copy engine leaves what it writes in the common state, without a barrier: what that would
// have needed. Nothing in other lists.
void ResolveBehindCopy(CommandList& list, const Resource& destination, u32 subresource);
// Behind the end of a ranged barrier.
void ResolveBehindRange(CommandList& list, const Resource& first);

}  // namespace BRIVO

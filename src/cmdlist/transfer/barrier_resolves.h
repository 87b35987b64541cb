#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;
class Resource;

// What a barrier needs of a resource with auxiliary surfaces, behind its flushes. True where it has written
// to a depth buffer: FlushDepth has to follow, once for any number of barriers.
bool ResolveForTransition(CommandList& list, const Resource& resource, u32 subresource, u32 before,
                          u32 after);
// The same behind the end of a ranged barrier.
bool ResolveBehindRange(CommandList& list, const Resource& first);
// What operations on depth buffers write stays in the depth cache, and shaders may read it next.
void FlushDepth(CommandList& list);

// A list for the copy engine leaves what it writes in the common state, without a barrier: what that would
// have needed. Nothing in other lists.
void ResolveBehindCopy(CommandList& list, const Resource& destination, u32 subresource);

}  // namespace BRIVO

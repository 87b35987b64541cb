#pragma once

#include "ddi/format.h"

// Commands on the AuxStateRecord of a resource. They go into the list's buffer for built-in work, and a
// resource without a record gets none.

namespace BRIVO {

class CommandList;
class Resource;

// Notes that the resource may be compressed now, and in which format. Called before a copy or a resolve.
void UpdateClearColorFormat(CommandList& list, const Resource& resource, ddi::Format format);
// Notes that the resource may be compressed now, in its own format. Called before a resolve that follows
// unordered access.
void EmitDataStoreForBarrier(CommandList& list, const Resource& resource);

// Notes that no fast clear is left.
void EmitStoreZeroToResource(CommandList& list, const Resource& resource);

// Brackets around draws that are to run only if the record says that there is something to resolve: a fast
// clear (the marker), compression (the flag), or either of them. The application's predicate does not apply
// inside, and is restored at the end. With `isResolved`, the end also notes that nothing is left to resolve.
void EmitAuxStatePredicateOnMarker(CommandList& list, const Resource& resource);
void EmitAuxStateEndMarker(CommandList& list, const Resource& resource, bool isResolved);
void EmitAuxStatePredicateOnFlag(CommandList& list, const Resource& resource);
void EmitAuxStateEndFlag(CommandList& list, const Resource& resource, bool isResolved);
void EmitAuxStatePredicateOnAny(CommandList& list, const Resource& resource);
void EmitAuxStateEndAny(CommandList& list, const Resource& resource, bool isResolved);

}  // namespace BRIVO

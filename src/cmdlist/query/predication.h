#pragma once

#include "cmdlist/entry.h"
#include "ddi/queries.h"

namespace BRIVO {

class Resource;

// Draws, dispatches, clears and copies that follow are skipped where the 64 bits at `offset` are as
// `operation` says. The GPU reads them once, when it gets here. Without a buffer nothing is skipped any more.
void SetPredication(CommandList& list, OrNull<const Resource> buffer, u64 offset,
                    ddi::PredicationOperation operation);

// The predicate is a register, which outlives the list.
void EndPredication(CommandList& list);

// What follows runs whatever a predicate said before.
void EmitPredicationOff(CommandBuffer& buffer);

}  // namespace BRIVO

#pragma once

#include "cmdlist/entry.h"
#include "ddi/queries.h"

namespace BRIVO {

class Resource;

// Makes the GPU skip the draws, dispatches, clears, copies and resolves that follow if the 64 bits at
// `offset` meet the condition `operation`. The GPU reads them once, at this command. Without a buffer, ends
// the predication.
void SetPredication(CommandList& list, OrNull<const Resource> buffer, u64 offset,
                    ddi::PredicationOperation operation);

// Ends the predication. A list must do this before it ends: the predicate is a register, which keeps its
// value.
void EndPredication(CommandList& list);

// Sets the predicate to true, so that all commands that follow run.
void EmitPredicationOff(CommandBuffer& buffer);

}  // namespace BRIVO

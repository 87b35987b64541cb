#pragma once

#include "cmdlist/entry.h"
#include "ddi/queries.h"

namespace BRIVO {

class Resource;

// Makes the GPU skip the draws, dispatches, clears and copies that follow if the 64 bits at `offset` meet the
// condition `operation`. It reads them once, at this command. Without a buffer, ends the predication.
void SetPredication(CommandList& list, OrNull<const Resource> buffer, u64 offset,
                    ddi::PredicationOperation operation);

// Ends the predication. Lists must not end without this: the predicate is a register, which keeps its value.
void EndPredication(CommandList& list);

// Makes the commands that follow run, whatever the predicate was before.
void EmitPredicationOff(CommandBuffer& buffer);

}  // namespace BRIVO

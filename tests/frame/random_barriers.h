#pragma once

#include "tests/random_transfers.h"

// Each records one of its kind on the resources of `transfers`, and does the same to their models.

namespace frame_test {

// No predicate skips it. Bundles can have it too: there, dispatches have the buffers' first half.
void WriteImmediately(sim::RandomTransfers& transfers, const sim::CommandList& list, bool isInBundle);
void CopyAtomically(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Barriers of all types, whole and split, on buffers: they change no byte.
void RecordBarriers(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Clears a whole target or depth buffer, discards one subresource, and clears that one again.
void DiscardBetweenClears(sim::RandomTransfers& transfers, const sim::CommandList& list);

}  // namespace frame_test

#pragma once

#include "tests/random_transfers.h"

// Each records one of its kind on the resources of `transfers`, and does the same to their models.

namespace frame_test {

// No predicate skips it. Bundles can have it too: there, dispatches have the buffers' first half.
void WriteImmediately(sim::RandomTransfers& transfers, const sim::CommandList& list, bool isInBundle);
void CopyAtomically(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Of all types, whole and split, on buffers: they change no byte.
void RecordBarriers(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Between a clear of a whole target or depth buffer and one of the subresource that is discarded.
void DiscardBetweenClears(sim::RandomTransfers& transfers, const sim::CommandList& list);

}  // namespace frame_test

#pragma once

#include "tests/random_transfers.h"

// Each function records random work of one kind on the resources of `transfers`, and applies it to their
// models.

namespace frame_test {

// Predicates don't skip these writes. In bundles, they leave the first half of the buffers to dispatches.
void WriteImmediately(sim::RandomTransfers& transfers, const sim::CommandList& list, bool isInBundle);
void CopyAtomically(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Barriers of all types, whole and split, on buffers: they change no byte.
void RecordBarriers(sim::RandomTransfers& transfers, const sim::CommandList& list);
// Clears the first mip of a render target or depth buffer, then discards and clears one subresource.
void DiscardBetweenClears(sim::RandomTransfers& transfers, const sim::CommandList& list);

}  // namespace frame_test

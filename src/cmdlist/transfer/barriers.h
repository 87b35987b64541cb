#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;

// Barriers take effect at once and in their order; those in front of a faulty one stay recorded.
void ResourceBarrier(CommandList& list, u32 count, const ddi::ResourceBarrier* barriers);
void ResourceBarrier_v2(CommandList& list, u32 count, const ddi::OlderResourceBarrier* barriers);

// Does nothing, in front of all work that barriers order: none is ever held back.
inline void FlushPendingBarriers(CommandList&) {}

}  // namespace BRIVO

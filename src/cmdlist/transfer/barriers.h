#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;

// Barriers take effect at once and in their order; those in front of a faulty one stay recorded.
void ResourceBarrier(CommandList& list, u32 count, const ddi::ResourceBarrier* barriers);
void ResourceBarrier_v2(CommandList& list, u32 count, const ddi::OlderResourceBarrier* barriers);

// Stands in front of all work that barriers order. As none is ever held back, there is nothing to write.
inline void FlushPendingBarriers(CommandList&) {}

}  // namespace BRIVO

#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;

// Records the barriers immediately, in the given order. If one is invalid, those before it stay recorded.
void ResourceBarrier(CommandList& list, u32 count, const ddi::ResourceBarrier* barriers);
void ResourceBarrier_v2(CommandList& list, u32 count, const ddi::OlderResourceBarrier* barriers);

// Called before all work that barriers order. Does nothing, as no barrier is ever held back.
inline void FlushPendingBarriers(CommandList&) {}

}  // namespace BRIVO

#pragma once

#include "ddi/barriers.h"

namespace BRIVO {

class CommandList;

// Records the barriers immediately, in the given order. If one is invalid, those before it stay recorded.
void ResourceBarrier(CommandList& list, u32 count, const ddi::ResourceBarrier* barriers);
void ResourceBarrier_v2(CommandList& list, u32 count, const ddi::OlderResourceBarrier* barriers);

// Runs before each call that a list records. Does nothing, as ResourceBarrier never holds a barrier back.
inline void FlushPendingBarriers(CommandList&) {}

}  // namespace BRIVO

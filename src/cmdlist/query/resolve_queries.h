#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/query/query_heap.h"
#include "resources/resource.h"

namespace BRIVO {

// Turns query slots into the results that applications read. No predicate skips it.
void ResolveQueryData(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 first, u32 count,
                      const Resource& destination, u64 offset);

}  // namespace BRIVO

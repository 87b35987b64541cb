#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/query/query_heap.h"

namespace BRIVO {

// The GPU writes its counters into the query's slot when it reaches this command. Types that the driver does
// not know are ignored.
void BeginQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 index);
void EndQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 index);

}  // namespace BRIVO

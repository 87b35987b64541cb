#pragma once

#include "cmdlist/command_list.h"

// Commands that a GPU performance tool adds to a list. The tool's module writes them itself.

namespace BRIVO {

void SetIhvMarker(CommandList& list, const siblings::PerformanceMarker* marker);
void SetIhvOverrideData(CommandList& list, const siblings::PerformanceOverride* data);
void BeginIhvQuery(CommandList& list, PerformanceCounterBuffer& queries, const u32* index);
void EndIhvQuery(CommandList& list, PerformanceCounterBuffer& queries, const u32* index);
void CopyIhvQueryHeapData(CommandList& list, const siblings::PerformanceCopy* copy);

}  // namespace BRIVO

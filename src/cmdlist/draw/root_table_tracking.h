#pragma once

#include "cmdlist/command_list.h"

// Some applications expect their descriptor tables to survive a change of the root signature. For them a list
// remembers each table with the shader that sees it, and hands the tables on to the next pipeline state.

namespace BRIVO {

void SetGraphicsRootDescriptorTable(CommandList& list, u32 parameter, u64 firstDescriptor);

// Called before `next` is bound, if any table is remembered.
void TransferRootTables(CommandList& list, const PipelineState& next);

}  // namespace BRIVO

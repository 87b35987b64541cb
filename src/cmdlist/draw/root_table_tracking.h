#pragma once

#include "cmdlist/command_list.h"

// Some applications count on their descriptor tables outliving a change of the root signature. For them a
// list remembers each table with the shader that sees it, and a new pipeline state gets the tables of the
// last one.

namespace BRIVO {

void SetGraphicsRootDescriptorTable(CommandList& list, u32 parameter, u64 firstDescriptor);

// Called while the last pipeline state is still bound, once a table is remembered.
void HandOnRootTables(CommandList& list, const PipelineState& next);

}  // namespace BRIVO

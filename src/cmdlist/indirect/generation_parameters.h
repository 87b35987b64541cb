#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/command_signature.h"
#include "pipeline/patch_inputs.h"

// What generated commands have to say of the state in force. Their own root arguments begin at `rootTables`.

namespace BRIVO {

// Only needed where the signature changes root arguments. The list is ready to draw.
RunTimeParameters DescribeGeneratedDraws(CommandList& list, const CommandSignature& signature,
                                         u64 rootTables);
RunTimeParameters DescribeGeneratedDispatches(const CmdComputeWalker& walker, u64 rootTables);

}  // namespace BRIVO

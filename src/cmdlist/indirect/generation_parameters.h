#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/command_signature.h"
#include "pipeline/patch_inputs.h"

// The patch kernel's parameters that depend on the list's state. The root arguments of the generated commands
// begin at `rootTables`.

namespace BRIVO {

// Only needed if the signature changes root arguments. The list must be ready to draw.
RunTimeParameters DescribeGeneratedDraws(CommandList& list, const CommandSignature& signature,
                                         u64 rootTables);
RunTimeParameters DescribeGeneratedDispatches(const CmdComputeWalker& walker, u64 rootTables);

}  // namespace BRIVO

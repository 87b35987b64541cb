#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/indirect_call.h"
#include "pipeline/patch_inputs.h"

// A stage that reads its constants through a binding table needs another table for each generated draw that
// has root arguments of its own. The list writes these; the patch kernel points each draw to its table.

namespace BRIVO {

// A chunk of the state heap has at most 64 KiB for binding tables, so longer calls are recorded in parts.
inline constexpr u32 MaxCommandsWithTables = 256;

struct GeneratedTables {
    // Room for the root arguments of all commands. It lies in the state heap, because the patch kernel finds
    // the surface states that it changes by their offset from here.
    u64 rootArguments;
    ForEachStageWithTable<ConstantTableRow> rows{};
};

// Writes the tables for all commands of a call. The list must be ready to draw, and still is afterwards.
GeneratedTables BuildGeneratedTables(CommandList& list, const IndirectCall& call);

}  // namespace BRIVO

#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/indirect_call.h"
#include "pipeline/patch_inputs.h"

// A stage that reads its constants through a binding table needs another table for each generated draw that
// has root arguments of its own. The list writes these; the patch kernel points each draw to its table.

namespace BRIVO {

// Binding tables have 64 KiB, so longer calls come in parts.
inline constexpr u32 MostCommandsWithTables = 256;

struct GeneratedTables {
    // Room for those of all commands. It lies in the state heap: the patch kernel writes surface states
    // behind it.
    u64 rootArguments;
    ForEachStageWithTable<ConstantTableRow> rows{};
};

// The list is ready to draw, and is so afterwards.
GeneratedTables BuildGeneratedTables(CommandList& list, const IndirectCall& call);

}  // namespace BRIVO

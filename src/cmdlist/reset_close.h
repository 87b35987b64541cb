#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void ResetCommandList(CommandList& list, const ddi::ResetCommandListArguments* arguments);
void ResetCommandListWithAllocator(CommandList& list, const ddi::OlderResetCommandListArguments* arguments);
void CloseCommandList(CommandList& list);

}  // namespace BRIVO

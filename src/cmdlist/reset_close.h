#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void ResetCommandList(CommandList& list, const ddi::ResetCommandListArguments* arguments);
void ResetCommandList_v2(CommandList& list, const ddi::OlderResetCommandListArguments* arguments);
void CloseCommandList(CommandList& list);

}  // namespace BRIVO

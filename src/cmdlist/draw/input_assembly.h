#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void IaSetTopology(CommandList& list, u32 topology);
// Null views unbind.
void IaSetIndexBuffer(CommandList& list, const ddi::IndexBufferView* view);
void IaSetVertexBuffers(CommandList& list, u32 firstSlot, u32 count, const ddi::VertexBufferView* views);

void EmitTopology(CommandList& list);
void EmitIndexBuffer(CommandList& list);
// Writes the slots that have changed, and slot 0 after built-in work.
void EmitVertexBuffers(CommandList& list);

}  // namespace BRIVO

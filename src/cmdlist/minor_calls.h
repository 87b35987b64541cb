#pragma once

#include "cmdlist/bundle.h"
#include "cmdlist/command_list.h"

// Calls that record no work.

namespace BRIVO {

// Most of these calls are for features that the GPU does not have, like depth bounds, shading rates and
// acceleration structures.
void IgnoreCall(CommandList& list);
void IgnoredRaytracingCall(CommandList& list);
void IgnoreBundledCall(Bundle& bundle);
void CheckHandleOnly(ListObject& list);
void SetPipelineState1(CommandList& list, const HandleRecord* stateObject);

// These two make sure that an open list has selected a command buffer, which protected content needs. They do
// nothing for bundles and closed lists.
void EnsureCommandBufferSelected(ListObject& list, const void* session);
void EnsureCommandBufferSelectedWithFlags(ListObject& list, const void* session, u32 flags);

}  // namespace BRIVO

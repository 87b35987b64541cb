#pragma once

#include "cmdlist/bundle.h"
#include "cmdlist/command_list.h"

// Calls that record nothing.

namespace BRIVO {

// Features that the GPU does not have: depth bounds, shading rates, acceleration structures.
void IgnoreCall(CommandList& list);
void IgnoredRaytracingCall(CommandList& list);
void IgnoreBundledCall(Bundle& bundle);
void CheckHandleOnly(ListObject& list);
void SetPipelineState1(CommandList& list, const HandleRecord* stateObject);

// Protected content wants a list that has a buffer for its commands. Bundles and closed lists need none.
void EnsureCommandBufferSelected(ListObject& list, const void* session);
void EnsureCommandBufferSelectedWithFlags(ListObject& list, const void* session, u32 flags);

}  // namespace BRIVO

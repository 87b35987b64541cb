#include "cmdlist/minor_calls.h"

namespace BRIVO {

void IgnoreCall(CommandList&) {}

void IgnoredRaytracingCall(CommandList&) {}

void IgnoreBundledCall(Bundle&) {}

void CheckHandleOnly(ListObject&) {}

void SetPipelineState1(CommandList&, const HandleRecord* stateObject) {
    Require(stateObject);
}

void EnsureCommandBufferSelected(ListObject& object, const void* session) {
    Require(session);
    if (object.type != ddi::CommandListType::Commands) return;
    auto& list = static_cast<CommandList&>(object);
    if (list.IsOpen()) list.GetPipelinedCommandBuffer();
}

void EnsureCommandBufferSelectedWithFlags(ListObject& list, const void* session, u32) {
    EnsureCommandBufferSelected(list, session);
}

}  // namespace BRIVO

#include "cmdlist/minor_calls.h"

namespace BRIVO {

void IgnoreCall(CommandList&) {}

void IgnoreBundledCall(Bundle&) {}

void SetPipelineState1(CommandList&, const HandleRecord* stateObject) {
    Require(stateObject);
}

void EnsureCommandBufferSelected(CommandList& list, const void* session) {
    Require(session);
    list.GetCurrentCommandBuffer();
}

void EnsureCommandBufferSelectedWithFlags(CommandList& list, const void* session, u32) {
    EnsureCommandBufferSelected(list, session);
}

}  // namespace BRIVO

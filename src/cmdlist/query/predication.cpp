#include "cmdlist/query/predication.h"

#include "gpu/streamer_commands.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

// The buffers of a copy list begin with commands that switch predication off. Selects those that copies use,
// so that these commands run before a predicate is set.
void RunCopyListPreambles(CommandList& list) {
    list.SwitchCommandBuffer(BufferKind::Graphics);
    list.SwitchCommandBuffer(BufferKind::BuiltIn);
}

void EncodePredication(CommandBuffer& commands, u64 address, ddi::PredicationOperation operation) {
    EmitWideRegisterLoad(commands, Register::PredicateSource0, address);
    new (commands) CmdRegisterWrite{.offset = Register::PredicateSource1, .value = 0};
    new (commands) CmdRegisterWrite{.offset = Register::PredicateSource1 + 4, .value = 0};
    const bool skipsOnZero = operation == ddi::PredicationOperation::EqualZero;
    new (commands) CmdPredicate{skipsOnZero ? CmdPredicate::WhenDifferent : CmdPredicate::WhenEqual};
    new (commands)
        CmdRegisterCopy{.source = Register::PredicateResult, .destination = Register::PredicateResult1};
}

}  // namespace

void SetPredication(CommandList& list, OrNull<const Resource> buffer, u64 offset,
                    ddi::PredicationOperation operation) {
    if (buffer == nullptr) return EndPredication(list);
    const u64 address = buffer->AddressOfBytes(offset, sizeof(u64));
    if (list.engines == ddi::CommandListEngines::Copy) RunCopyListPreambles(list);

    CommandBuffer& commands = list.GetCurrentCommandBuffer();
    list.state.isPredicated = true;
    EncodePredication(commands, address, operation);
}

void EndPredication(CommandList& list) {
    EmitPredicationOff(list.GetCurrentCommandBuffer());
    list.state.isPredicated = false;
}

void EmitPredicationOff(CommandBuffer& buffer) {
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateResult, .value = 1};
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateResult1, .value = 1};
}

}  // namespace BRIVO

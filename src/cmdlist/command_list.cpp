#include "cmdlist/command_list.h"

#include "cmdlist/predication.h"
#include "cmdlist/protected_session.h"
#include "cmdlist/sample_positions.h"
#include "core/adapter.h"
#include "gpu/commands/streamer.h"

namespace BRIVO {

void ListMemory::Initialize(CommandAllocator& allocator) {
    surfaceStates.Initialize(allocator.surfaceStates);
    timestamps.Initialize(allocator.timestamps);
    dynamicState.Initialize(allocator.dynamicState);
    constants.Initialize(allocator.constants);
    pushConstants.Initialize(allocator.pushConstants);
    rootArguments.Initialize(allocator.rootArguments);
    rootValues.Initialize(allocator.rootValues);
    generatedCommands.Initialize(allocator.generatedCommands);
    vertices.Initialize(allocator.vertices);
}

void ListMemory::Release() noexcept {
    surfaceStates.Release();
    timestamps.Release();
    for (ChunkArena* arena : {&dynamicState, &constants, &pushConstants, &rootArguments, &rootValues,
                              &generatedCommands, &vertices}) {
        arena->Release();
    }
}

CommandList::CommandList(const ListObject& object, CommandAllocator* allocator) : ListObject(object) {
    if (allocator != nullptr) Reset(*allocator);
}

void CommandList::Clear() noexcept {
    isOpen_ = false;
    streams.Release();
    memory.Release();
}

void CommandList::Reset(CommandAllocator& allocator) {
    // A list that cannot start holds no memory.
    struct Closer {
        CommandList& list;
        ~Closer() {
            if (!list.isOpen_) list.Clear();
        }
    } const closer{*this};

    if (isOpen_) Clear();
    batch_ = {};
    state = {};
    if (allocator_ != &allocator) {
        streams.Initialize(allocator.commands);
        memory.Initialize(allocator);
        allocator_ = &allocator;
    }
    EmitPreamble();
    isOpen_ = hasBeenOpen_ = true;
}

void CommandList::EmitPreamble() {
    if (engines == ddi::CommandListEngines::Copy) {
        for (const BufferKind kind : {BufferKind::Graphics, BufferKind::BuiltIn, BufferKind::Compute}) {
            EmitPredicationOff(streams[kind]);
        }
    }
    CommandBuffer& buffer = streams[BufferKind::Graphics];
    const u32 mode = device.switches.preambleModeBit ? 0x1B001000 : 0x1B000000;
    new (buffer) CmdRegisterWrite{.offset = Register::PreambleMode, .value = mode};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    BeginMarkerTiming(*this);
}

// The instrumentation tool reads what the list has written.
void CommandList::FlushForInstrumentation() {
    SwitchCommandBuffer(BufferKind::Graphics);
    new (streams[BufferKind::Graphics]) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
}

void CommandList::Close() {
    if (state.isProtected) SetProtectedSession(*this, 0);
    EmitCloseComputeState(*this);
    RestoreSamplePositions(*this);
    if (device.adapter.instrumentation.IsAttached()) FlushForInstrumentation();
    EndMarkerTiming(*this);
    batch_ = streams.Finish();
    Clear();
}

}  // namespace BRIVO

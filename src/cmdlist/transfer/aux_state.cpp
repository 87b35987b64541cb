#include "cmdlist/transfer/aux_state.h"

#include "blt/clear_color_record.h"
#include "blt/layout_surface.h"
#include "cmdlist/command_list.h"
#include "gpu/aux_state_record.h"
#include "gpu/streamer_commands.h"
#include "gpu/surface_formats.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

constexpr u64 Marker = offsetof(AuxStateRecord, marker);
constexpr u64 Flag = offsetof(AuxStateRecord, isCompressed);

constexpr u32 SavedPredicate = Register::General(4);

CommandBuffer& BufferOf(CommandList& list) {
    return list.streams[BufferKind::BuiltIn];
}

void LoadDword(CommandBuffer& buffer, u32 wideRegister, u64 address) {
    new (buffer) CmdRegisterLoad{.offset = wideRegister, .source = address};
    new (buffer) CmdRegisterWrite{.offset = wideRegister + 4, .value = 0};
}

// Compares PredicateSource0 with `value`. `comparison` is a header of CmdPredicate.
void OpenBracket(CommandList& list, u32 comparison, u32 value) {
    CommandBuffer& buffer = BufferOf(list);
    if (list.state.isPredicated)
        new (buffer) CmdRegisterCopy{.source = Register::PredicateResult, .destination = SavedPredicate};
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateSource1, .value = value};
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateSource1 + 4, .value = 0};
    new (buffer) CmdPredicate{comparison};
}

void OpenBracket(CommandList& list, u64 address, u32 comparison, u32 value) {
    LoadDword(BufferOf(list), Register::PredicateSource0, address);
    OpenBracket(list, comparison, value);
}

void CloseBracket(CommandList& list, const Resource& resource, bool isResolved,
                  std::initializer_list<u64> words) {
    const u64 record = resource.AuxStateAddress();
    if (record == 0) return;
    CommandBuffer& buffer = BufferOf(list);
    if (isResolved) {
        for (const u64 word : words) new (buffer) CmdMemoryWrite{.destination = record + word, .value = 0};
    }
    if (list.state.isPredicated) {
        new (buffer) CmdRegisterCopy{.source = SavedPredicate, .destination = Register::PredicateResult};
    } else {
        new (buffer) CmdRegisterWrite{.offset = Register::PredicateResult, .value = 1};
    }
}

void NoteCompression(CommandList& list, const Resource& resource, u32 surfaceType, ddi::Format format) {
    using State = SurfaceStateDescriptor;
    State state = NoFields;
    state.Put(State::Type, surfaceType);
    state.Put(State::IsArray, resource.Layout().arraySize >= 2);
    state.Put(State::Format, GetHardwareSurfaceFormat(format));
    for (const auto field : {State::VerticalAlignment, State::HorizontalAlignment, State::TileMode})
        state.Put(field, resource.ViewState().Get(field));
    EmitStoreCompression(BufferOf(list), resource.AuxStateAddress(), state.dwords[0]);
}

}  // namespace

void UpdateClearColorFormat(CommandList& list, const Resource& resource, ddi::Format format) {
    NoteCompression(list, resource, SurfaceStateDescriptor::SurfaceType::Texture2D, format);
}

void EmitDataStoreForBarrier(CommandList& list, const Resource& resource) {
    NoteCompression(list, resource, GetLayoutSurfaceType(resource.Layout()), resource.Shape().format);
}

void EmitStoreZeroToResource(CommandList& list, const Resource& resource) {
    if (const u64 record = resource.AuxStateAddress())
        new (BufferOf(list)) CmdMemoryWrite{.destination = record + Marker, .value = 0};
}

void EmitAuxStatePredicateOnMarker(CommandList& list, const Resource& resource) {
    if (const u64 record = resource.AuxStateAddress())
        OpenBracket(list, record + Marker, CmdPredicate::WhenEqual, AuxStateRecord::FastCleared);
}

void EmitAuxStateEndMarker(CommandList& list, const Resource& resource, bool isResolved) {
    CloseBracket(list, resource, isResolved, {Marker});
}

void EmitAuxStatePredicateOnFlag(CommandList& list, const Resource& resource) {
    if (const u64 record = resource.AuxStateAddress())
        OpenBracket(list, record + Flag, CmdPredicate::WhenDifferent, 0);
}

void EmitAuxStateEndFlag(CommandList& list, const Resource& resource, bool isResolved) {
    CloseBracket(list, resource, isResolved, {Flag});
}

void EmitAuxStatePredicateOnAny(CommandList& list, const Resource& resource) {
    using Alu = CmdAluProgram;
    const u64 record = resource.AuxStateAddress();
    if (record == 0) return;
    CommandBuffer& buffer = BufferOf(list);
    LoadDword(buffer, Register::General(0), record + Marker);
    LoadDword(buffer, Register::General(1), record + Flag);
    new (buffer) Alu{.instructions = {Alu::Instruction(Alu::Load, Alu::SourceA, 1),
                                      Alu::Instruction(Alu::Load, Alu::SourceB, 0), Alu::Instruction(Alu::Or),
                                      Alu::Instruction(Alu::Store, 2, Alu::Accumulator)}};
    // Not through the record's memory: another queue may be doing the same for other subresources.
    for (const u32 half : {0, 4}) {
        new (buffer) CmdRegisterCopy{.source = Register::General(2) + half,
                                     .destination = Register::PredicateSource0 + half};
    }
    OpenBracket(list, CmdPredicate::WhenDifferent, 0);
}

void EmitAuxStateEndAny(CommandList& list, const Resource& resource, bool isResolved) {
    CloseBracket(list, resource, isResolved, {Marker, Flag});
}

}  // namespace BRIVO

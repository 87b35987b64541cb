#include "gpu/translation_table.h"

#include "gpu/streamer_commands.h"

namespace BRIVO {

namespace {

// Serves a request of the memory-layout module. Returns 1 if the commands were written.
template <class Emit>
u32 Write(void* target, Emit&& emit) {
    if (target == nullptr) return 0;
    return Guard([&] { emit(*static_cast<TranslationTableTarget*>(target)); }) == S_OK;
}

u32 Prolog(void* target) {
    return Write(target, [](const TranslationTableTarget& to) {
        new (to.commands) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
        EmitEmptyPipeFlushIfRequired(to.commands, to.switches);
        new (to.commands) CmdPipeFlush{.flags = CmdPipeFlush::ReadInvalidate};
        EmitVertexFetchInvalidate(to.commands, to.switches, to.postSyncAddress);
    });
}

u32 WriteDwords(void* target, u32 count, u64 address, const u32* data) {
    return Write(target, [=](const TranslationTableTarget& to) {
        EmitMemoryWrite(to.commands, address, {data, count});
    });
}

u32 WriteQword(void* target, u64 address, u64 value) {
    return Write(target, [=](const TranslationTableTarget& to) {
        new (to.commands) CmdMemoryWriteQword{.destination = address, .value = value};
    });
}

u32 Epilog(void* target) {
    return Write(target, [](const TranslationTableTarget& to) {
        new (to.commands) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::TranslationInvalidate};
    });
}

u32 CopyMemory(void* target, u64 destination, u64 source) {
    return Write(target, [=](const TranslationTableTarget& to) {
        new (to.commands) CmdMemoryCopy{.destination = destination, .source = source};
    });
}

// Writes each half of `value` to the register whose offset is in the same half of `registers`.
u32 WriteRegisters(void* target, u64 value, u64 registers) {
    constexpr u32 OffsetBits = 0x007FFFFC;
    return Write(target, [=](const TranslationTableTarget& to) {
        for (const unsigned half : {0u, 32u}) {
            new (to.commands) CmdRegisterWrite{.offset = static_cast<u32>(registers >> half) & OffsetBits,
                                               .value = static_cast<u32>(value >> half)};
        }
    });
}

constexpr siblings::SkmQueueCallbacks Callbacks = {Prolog, WriteDwords, WriteQword,    WriteQword,
                                                   Epilog, CopyMemory,  WriteRegisters};

}  // namespace

TranslationTable::TranslationTable(siblings::SkmClient& client)
    : client_(client), table_(CallOutside([&] {
          constexpr u32 Flags = 3;
          return client.operations->CreateTranslationTable(&client, &Callbacks, Flags);
      })) {}

const siblings::SkmQueueCallbacks& TranslationTable::QueueCallbacks() {
    return Callbacks;
}

TranslationTable::~TranslationTable() {
    static_cast<void>(Guard([this] { client_.operations->DestroyTranslationTable(&client_, table_); }));
}

}  // namespace BRIVO

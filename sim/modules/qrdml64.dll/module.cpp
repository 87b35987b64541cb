#include <new>

#include "gpu/commands/streamer.h"
#include "sim/modules/performance_control.h"

// The stand-in metrics module: its queries write to their memory when they begin and end.

namespace {

using siblings::PerformanceCommand;

constexpr u32 QuerySize = 8;

sim::CounterControl control;

u32 WriteCommands(const PerformanceCommand* command) {
    control.last = *command;
    if (control.refusesCommands) return 1;
    if (command->kind != PerformanceCommand::Query) {
        std::memset(command->commands, 0, command->size);
        return 0;
    }
    const u64 address = command->query.memory.gpuAddress + command->query.index * QuerySize;
    ::new (command->commands)
        BRIVO::CmdMemoryWrite{.destination = address, .value = command->query.phase != 0 ? 1u : 2u};
    return 0;
}

constexpr siblings::PerformanceEntries Entries = {
    .WriteCommands = WriteCommands,
    .GetCommandSize =
        [](const PerformanceCommand*, u32* size) {
            *size = sizeof(BRIVO::CmdMemoryWrite);
            return 0u;
        },
    .ReleaseQueries =
        [](u64, void*, u64) {
            --control.queries;
            return 0u;
        },
    .ReadQueries =
        [](const PerformanceCommand* command) {
            control.last = *command;
            return 0u;
        },
    .GetParameter =
        [](u32 parameter, u32* value) {
            constexpr u32 SizeOfQuery = 1;
            *value = parameter == SizeOfQuery ? QuerySize : 0;
            return 0u;
        },
    .RegisterQueries =
        [](const siblings::PerformanceRegistration*, u64* registration) {
            *registration = static_cast<u64>(++control.queries);
            return 0u;
        },
    .CreateHandle =
        [](const siblings::PerformanceRegistration*, u64* handle) {
            *handle = static_cast<u64>(++control.handles);
            return 0u;
        },
    .CheckSubmission = [](u64, const u32*) { return u32{control.refusesSubmissions}; },
    .DestroyHandle =
        [](u64) {
            --control.handles;
            return 0u;
        },
};

}  // namespace

extern "C" [[gnu::visibility("default")]] u32 ContextCreate_1_0(
    u64 versionAndClass, const siblings::PerformanceContextDescription* description, u64* context, void*) {
    control.versionAndClass = versionAndClass;
    *description->entries = Entries;
    *context = static_cast<u64>(++control.contexts);
    return 0;
}

extern "C" [[gnu::visibility("default")]] u32 ContextDelete_1_0(u64) {
    --control.contexts;
    return 0;
}

extern "C" [[gnu::visibility("default")]] sim::CounterControl* GetControl() {
    return &control;
}

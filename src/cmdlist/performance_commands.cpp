#include "cmdlist/performance_commands.h"

namespace BRIVO {

namespace {

using siblings::PerformanceCommand;

// Makes the module write its commands into the selected buffer. Does not switch buffers: the commands for
// that would be measured too.
void EmitPerformanceCommand(CommandList& list, PerformanceCommand command) {
    const siblings::PerformanceEntries& module = list.device.performance.Module();
    command.context = list.device.performance.Context();
    if (module.GetCommandSize == nullptr || module.GetCommandSize(&command, &command.size) != 0)
        throw Exception(E_FAIL);

    command.commands = list.GetCurrentCommandBuffer().Take(command.size);
    if (module.WriteCommands == nullptr || module.WriteCommands(&command) != 0) {
        // The space stays in the stream, with commands that do nothing.
        std::memset(command.commands, 0, command.size);
        throw Exception(E_FAIL);
    }
}

template <class Argument>
const Argument& Check(const CommandList& list, const Argument* argument,
                      SourcePlace place = SourcePlace::Here()) {
    list.device.performance.RequireEnabled();
    return *Require(argument, place);
}

constexpr u32 WithoutLowBits(u32 marker) {
    return marker & ~0x7Fu;
}

void WriteIhvMarker(CommandList& list, u32 marker) {
    EmitPerformanceCommand(list, {.kind = PerformanceCommand::Marker, .marker = WithoutLowBits(marker)});
}

void WriteIhvMarkerData(CommandList& list, const u32 (&data)[6]) {
    constexpr u32 ForCompute = 4;
    PerformanceCommand command{
        .kind = PerformanceCommand::MarkerData,
        .engine = data[1] == ForCompute ? PerformanceCommand::Compute : PerformanceCommand::Graphics,
        .markerData = {.value = WithoutLowBits(data[5])}};
    for (std::size_t i = 0; i < std::size(command.markerData.bytes); ++i)
        command.markerData.bytes[i] = static_cast<u8>(data[i]);
    if (command.engine == PerformanceCommand::Compute) list.SwitchCommandBuffer(BufferKind::Compute);
    EmitPerformanceCommand(list, command);
}

void IssueIhvQuery(CommandList& list, const PerformanceCounterBuffer& queries, const u32* index, u8 phase) {
    if (Check(list, index) >= queries.count) throw Exception(E_INVALIDARG);
    const bool isCompute = list.streams.IsSelected(BufferKind::Compute);
    if (!isCompute) list.SwitchCommandBuffer(BufferKind::Graphics);
    EmitPerformanceCommand(list,
                           {.kind = PerformanceCommand::Query,
                            .engine = isCompute ? PerformanceCommand::Compute : PerformanceCommand::Graphics,
                            .query = {queries.Memory(), *index, list.state.performanceMarker, phase}});
}

}  // namespace

void SetIhvMarker(CommandList& list, const siblings::PerformanceMarker* marker) {
    enum Kind : u32 { Remember, Write, WriteData };
    switch (Check(list, marker).kind) {
        case Remember:
            list.state.performanceMarker = marker->value;
            break;
        case Write:
            WriteIhvMarker(list, marker->data[0]);
            break;
        case WriteData:
            WriteIhvMarkerData(list, marker->data);
            break;
        default:
            throw Exception(E_INVALIDARG);
    }
}

void SetIhvOverrideData(CommandList& list, const siblings::PerformanceOverride* data) {
    enum Kind : u32 { Nothing = 0, Write = 31, Remember = 32 };
    switch (Check(list, data).kind) {
        case Nothing:
        case Remember:
            break;  // nothing would read the value
        case Write:
            EmitPerformanceCommand(list, {.kind = PerformanceCommand::Override, .marker = data->value});
            break;
        default:
            throw Exception(E_INVALIDARG);
    }
}

void BeginIhvQuery(CommandList& list, PerformanceCounterBuffer& queries, const u32* index) {
    IssueIhvQuery(list, queries, index, 1);
}

void EndIhvQuery(CommandList& list, PerformanceCounterBuffer& queries, const u32* index) {
    IssueIhvQuery(list, queries, index, 0);
}

void CopyIhvQueryHeapData(CommandList& list, const siblings::PerformanceCopy* copy) {
    Check(list, copy);
    const auto from = ObjectFromHandle<PerformanceCounterBuffer>(copy->source).Memory();
    const auto to = ObjectFromHandle<PerformanceCounterBuffer>(copy->destination).Memory();
    PerformanceCommand command{.kind = PerformanceCommand::CopyQueries,
                               .copy = {.sourceRegistration = from.registration,
                                        .destinationRegistration = to.registration,
                                        .source = {from.gpuAddress, from.cpuAddress},
                                        .destination = {to.gpuAddress, to.cpuAddress}}};
    std::copy(std::begin(copy->arguments), std::end(copy->arguments), command.copy.arguments);
    list.SwitchCommandBuffer(BufferKind::Graphics);
    EmitPerformanceCommand(list, command);
}

}  // namespace BRIVO

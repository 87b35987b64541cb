#include "pipeline/stream_output.h"

#include <algorithm>

namespace BRIVO {

namespace {

constexpr u32 StreamCount = 4, BufferCount = 4;

struct Stream {
    u32 entries = 0;
    u32 buffers = 0;  // a bit for each
    u32 lastRegister = 0;
};
using Streams = std::array<Stream, StreamCount>;
using Rows = std::array<std::array<u16, StreamCount>, CmdStreamOutDecls::MaxRows>;

// Without a geometry shader, a vertex's outputs may follow two registers that the declaration does not count.
// Returns the number of these registers.
u32 HiddenRegisters(const GraphicsProgramState& programs) {
    const auto hasExtraHeader = [](const auto& stage) {
        return stage != nullptr && stage->Compiled().hasExtraHeader != 0;
    };
    const bool isHidden =
        programs.geometry == nullptr && (hasExtraHeader(programs.domain) || hasExtraHeader(programs.vertex));
    return isHidden ? 2 : 0;
}

Streams SortIntoRows(const StreamOutput& declaration, u32 hiddenRegisters, Rows& rows) {
    using Declaration = CmdStreamOutDecls::Declaration;
    Streams streams;
    for (const ddi::StreamOutputEntry& entry : declaration.declarationEntries) {
        const u32 index = std::min(entry.stream, StreamCount - 1);
        Stream& stream = streams[index];
        if (stream.entries == rows.size()) throw Exception(E_INVALIDARG);
        const bool isGap = entry.outputRegister == ddi::StreamOutputEntry::Gap;
        rows[stream.entries++][index] =
            static_cast<u16>(Declaration::Components.Encode(entry.components) |
                             Declaration::Register.Encode(entry.outputRegister + hiddenRegisters) |
                             Declaration::IsGap.Encode(isGap) | Declaration::Buffer.Encode(entry.slot));
        if (!isGap) stream.lastRegister = std::max(stream.lastRegister, entry.outputRegister);
        if (entry.slot < BufferCount) stream.buffers |= 1u << entry.slot;
    }
    return streams;
}

CmdStreamOut EncodeSwitches(const StreamOutput& declaration, const Streams& streams, bool hasGeometryShader) {
    const bool isOn = !declaration.declarationEntries.empty();
    CmdStreamOut command;
    command.Put(CmdStreamOut::IsOn, isOn);
    command.Put(CmdStreamOut::RasterizedStream, declaration.rasterizedStream);
    command.Put(CmdStreamOut::RasterizesNothing,
                isOn && declaration.rasterizedStream == ddi::StreamOutputDeclaration::NoRasterizedStream);
    for (u32 i = 0; i < StreamCount; ++i) {
        command.Put(CmdStreamOut::ReadLengths[i], streams[i].lastRegister / 2 + (hasGeometryShader ? 0 : 1));
        command.Put(CmdStreamOut::ReadOffsets[i], streams[i].buffers != 0);
    }
    for (u32 i = 0; i < BufferCount && i < declaration.bufferStrides.size(); ++i)
        command.Put(CmdStreamOut::Strides[i], declaration.bufferStrides[i]);
    return command;
}

// The command has a row for each entry of the declaration if there is room, and otherwise as many as the
// longest stream needs.
std::vector<u32> EncodeDeclarations(std::size_t entryCount, const Streams& streams, const Rows& rows) {
    const std::size_t rowCount =
        entryCount <= rows.size() ? entryCount : std::ranges::max(streams, {}, &Stream::entries).entries;
    const std::size_t rowBytes = rowCount * sizeof rows[0];
    std::vector<u32> words((sizeof(CmdStreamOutDecls) + rowBytes) / sizeof(u32));
    CmdStreamOutDecls command;
    command.Set(CmdStreamOutDecls::Length, static_cast<u32>(words.size()) - 2);
    for (u32 i = 0; i < StreamCount; ++i) {
        command.Put(CmdStreamOutDecls::Buffers[i], streams[i].buffers);
        command.Put(CmdStreamOutDecls::Counts[i], streams[i].entries);
    }
    std::memcpy(std::ranges::copy(command.dwords, words.data()).out, rows.data(), rowBytes);
    return words;
}

}  // namespace

void EncodeStreamOutput(const StreamOutput& declaration, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks) {
    Rows rows{};
    const Streams streams = SortIntoRows(declaration, HiddenRegisters(programs), rows);
    blocks.streamOut = EncodeSwitches(declaration, streams, programs.geometry != nullptr);
    if (!declaration.declarationEntries.empty())
        blocks.streamOutDeclarations =
            EncodeDeclarations(declaration.declarationEntries.size(), streams, rows);
}

}  // namespace BRIVO

#include "shader/program_storage.h"

#include <algorithm>

#include "shader/program_checks.h"

namespace BRIVO {

using base::ByteReader;
using base::ByteWriter;
using namespace siblings;

namespace {

// Visits what a program points to, except for `head.constants`, in the order in which it is stored.
template <class Record, class Visit>
void ForEachBuffer(Record& program, Visit&& visit) {
    for (auto& kernel : program.kernels) visit(kernel);
    visit(program.tail.data);
    if constexpr (requires { program.defaultConstants; }) visit(program.defaultConstants);
    visit(program.tail.auxEntries);
}

template <class Record>
inline constexpr bool StoresConstants =
    !std::is_same_v<Record, CompiledAsProgram> && !std::is_same_v<Record, CompiledMsProgram>;

// Writes the data of a buffer. If the buffer has a length but no data, writes zeros, because readers take
// that many bytes.
struct WriteBuffer {
    ByteWriter& writer;
    template <class T, class Count>
    void operator()(const Array<T, Count>& buffer) const {
        const std::size_t size = std::size_t{buffer.count} * sizeof(T);
        if (buffer.data != nullptr) return writer.Write(buffer.data, size);
        for (std::size_t i = 0; i < size; ++i) writer.Write(u8{0});
    }
};

// Makes an array point to its elements in the stored bytes.
struct ReadBuffer {
    ByteReader& reader;
    template <class T, class Count>
    void operator()(Array<T, Count>& buffer) const {
        const u64 size = u64{buffer.count} * sizeof(T);
        buffer.data = size != 0 ? reinterpret_cast<T*>(reader.Take(size)) : nullptr;
    }
};

// Reads a record and clears what refers to memory of the process that stored it.
template <class Record>
void ReadRecord(ByteReader& reader, Record& program) {
    program = reader.Read<Record>();
    for (auto& list : program.head.gap24) list = {};
    program.head.moduleProgram = 0;
}

template <class Record>
void ReadProgram(ByteReader& reader, Record& program) {
    ReadRecord(reader, program);
    ForEachBuffer(program, ReadBuffer{reader});
    if constexpr (StoresConstants<Record>) {
        ReadBuffer{reader}(program.head.constants);
    } else {
        program.head.constants = {};
    }
}

void ReadProgram(ByteReader& reader, CompiledPreGsLinkProgram& program) {
    program = reader.Read<CompiledPreGsLinkProgram>();
}

void ReadProgram(ByteReader& reader, CompiledCsProgram& program, u64 defaultConstantBytes) {
    ReadRecord(reader, program);
    program.defaultConstants.count = static_cast<u32>(std::min<u64>(defaultConstantBytes, ~0u));
    ForEachBuffer(program, ReadBuffer{reader});
    ReadBuffer{reader}(program.head.constants);
}

// A stored pipeline begins with the kernel sizes of all stages. They show which of the stages follow.
template <class Stages, class Visit>
void ForEachKernelSize(Stages& stages, Visit&& visit) {
    const auto visitKernels = [&](auto& stage) {
        for (auto& kernel : stage.kernels) visit(kernel);
    };
    visitKernels(stages.vertex);
    visitKernels(stages.hull);
    visitKernels(stages.domain);
    visitKernels(stages.geometry);
    visit(stages.geometry.hasStreamOutput);
    visitKernels(stages.pixel);
    visitKernels(stages.amplification);
    visitKernels(stages.mesh);
}

template <class Stages, class Visit>
void ForEachStage(Stages& stages, Visit&& visit) {
    visit(stages.vertex);
    visit(stages.hull);
    visit(stages.domain);
    visit(stages.geometry);
    visit(stages.pixel);
    visit(stages.amplification);
    visit(stages.mesh);
}

template <class Record>
bool IsPresent(const Record& program) {
    if constexpr (requires { program.hasStreamOutput; }) {
        if (program.hasStreamOutput != 0) return true;
    }
    return HasKernel(program);
}

template <class Record>
void WriteValue(ByteWriter& writer, const Record& program) {
    SerializeCompiledProgram(writer, program);
}

template <class Record>
void ReadValue(ByteReader& reader, Record& program) {
    ReadProgram(reader, program);
}

void WriteValue(ByteWriter& writer, const CompiledCsProgram& program) {
    writer.Write(u64{program.defaultConstants.count});
    SerializeCompiledProgram(writer, program);
}

void ReadValue(ByteReader& reader, CompiledCsProgram& program) {
    const u64 defaultConstantBytes = reader.Read<u64>();
    ReadProgram(reader, program, defaultConstantBytes);
}

// Stores the command for a stage's share of the return buffer (URB) even if the stage is absent.
void WriteValue(ByteWriter& writer, const PipelineStageDescs& stages) {
    ForEachKernelSize(stages, [&](const auto& size) {
        if constexpr (requires { size.count; }) {
            writer.Write(u32{size.count});
        } else {
            writer.Write(u32{size});
        }
    });
    ForEachStage(stages, [&](const auto& stage) {
        if (IsPresent(stage)) {
            SerializeCompiledProgram(writer, stage);
        } else if constexpr (requires { stage.urb; }) {
            writer.Write(stage.urb);
        }
    });
}

void ReadValue(ByteReader& reader, PipelineStageDescs& stages) {
    ForEachKernelSize(stages, [&](auto& size) {
        const u32 stored = reader.Read<u32>();
        if constexpr (requires { size.count; }) {
            size = {nullptr, stored};
        } else {
            size = stored != 0;
        }
    });
    ForEachStage(stages, [&](auto& stage) {
        if (IsPresent(stage)) {
            ReadProgram(reader, stage);
        } else if constexpr (requires { stage.urb; }) {
            stage.urb = reader.Read<UrbPacket>();
        }
    });
}

void WriteValue(ByteWriter& writer, const KernelProgram& program) {
    const KernelBinaryRecord& kernel = program.kernel;
    writer.Write(kernel.program);
    writer.Write(u32{kernel.patchTokens.count});
    WriteBuffer{writer}(kernel.patchTokens);
    writer.Write(program.signature);
    ForEachBuffer(kernel.program, WriteBuffer{writer});
    writer.Write(program.signature.parameterOffsets, program.signature.parameterOffsetBytes);
    writer.Write(program.statistics);
}

void ReadValue(ByteReader& reader, KernelProgram& program) {
    KernelBinaryRecord& kernel = program.kernel;
    ReadRecord(reader, kernel.program);
    kernel.program.head.constants = {};
    kernel.patchTokens.count = reader.Read<u32>();
    ReadBuffer{reader}(kernel.patchTokens);
    program.signature = reader.Read<SignatureProgram>();
    ForEachBuffer(kernel.program, ReadBuffer{reader});
    program.signature.parameterOffsets = reader.Take(program.signature.parameterOffsetBytes);
    program.statistics = reader.Read<KernelProgram::Statistics>();
}

constexpr std::size_t EntryBodyOffset = offsetof(KernelSetEntry, gap8);

struct KernelSetHeader {
    Array<const u8, u64> blobs[2];
    Array<const KernelSetEntry, u64> entries;
};
static_assert(sizeof(KernelSetHeader) == 48);

void SerializeKernelSet(ByteWriter& writer, const KernelSet& set) {
    writer.Write(KernelSetHeader{{set.blobs[0], set.blobs[1]}, {set.entries.data(), set.entries.size()}});
    for (const auto& blob : set.blobs) WriteBuffer{writer}(blob);
    for (const KernelSetEntry& entry : set.entries) {
        const u64 nameBytes = std::strlen(entry.name) + 1;
        writer.Write(nameBytes);
        writer.Write(entry.name, nameBytes);
        writer.Write(reinterpret_cast<const u8*>(&entry) + EntryBodyOffset, sizeof entry - EntryBodyOffset);
        WriteBuffer{writer}(entry.array12);
        WriteBuffer{writer}(entry.array16);
        WriteBuffer{writer}(entry.blob);
        WriteBuffer{writer}(Array<const u8>{entry.secondBlob, entry.secondBlobBytes});
    }
}

void DeserializeKernelSet(ByteReader& reader, KernelSet& set) {
    const auto header = reader.Read<KernelSetHeader>();
    std::ranges::copy(header.blobs, set.blobs);
    for (auto& blob : set.blobs) ReadBuffer{reader}(blob);
    set.entries.clear();
    for (u64 i = 0; i < header.entries.count && reader.IsWhole(); ++i) {
        KernelSetEntry& entry = set.entries.emplace_back();
        const u64 nameBytes = reader.Read<u64>();
        const u8* name = reader.Take(nameBytes);
        if (nameBytes == 0 || name == nullptr || name[nameBytes - 1] != 0) return reader.Fail();
        if (const u8* body = reader.Take(sizeof entry - EntryBodyOffset)) {
            std::memcpy(reinterpret_cast<u8*>(&entry) + EntryBodyOffset, body,
                        sizeof entry - EntryBodyOffset);
        }
        entry.name = reinterpret_cast<const char*>(name);
        ReadBuffer{reader}(entry.array12);
        ReadBuffer{reader}(entry.array16);
        ReadBuffer{reader}(entry.blob);
        entry.secondBlob = reader.Take(entry.secondBlobBytes);
    }
}

void WriteValue(ByteWriter& writer, const KernelSet& set) {
    SerializeKernelSet(writer, set);
}

void ReadValue(ByteReader& reader, KernelSet& set) {
    DeserializeKernelSet(reader, set);
}

// Copies the stored bytes and has `read` make a program that points into the copy, which the program then
// owns.
template <class T, class Read>
std::optional<Program<T>> ReadIntoOwnMemory(std::span<const u8> stored, Read&& read) {
    std::optional<Program<T>> program(std::in_place);
    const auto memory = std::make_shared_for_overwrite<u8[]>(stored.size());
    base::CopyBytes(stored, memory.get());
    ByteReader reader({memory.get(), stored.size()});
    read(reader, program->record);
    if (!reader.IsWhole()) return std::nullopt;
    program->memory = memory;
    return program;
}

}  // namespace

template <class Record>
void SerializeCompiledProgram(ByteWriter& writer, const Record& program) {
    writer.Write(program);
    if constexpr (requires { program.head; }) {
        ForEachBuffer(program, WriteBuffer{writer});
        if constexpr (StoresConstants<Record>) WriteBuffer{writer}(program.head.constants);
    }
}

template <class Record>
std::optional<Program<Record>> DeserializeCompiledProgram(std::span<const u8> stored,
                                                          u64 defaultConstantBytes) {
    const auto read = [=](ByteReader& reader, Record& program) {
        if constexpr (requires { program.defaultConstants; }) {
            ReadProgram(reader, program, defaultConstantBytes);
        } else {
            ReadProgram(reader, program);
        }
    };
    // `stored` may be much longer than the program: finds the end of the program first, so that only that
    // part is copied.
    Record record;
    ByteReader measure(stored);
    read(measure, record);
    if (!measure.IsWhole()) return std::nullopt;
    return ReadIntoOwnMemory<Record>(stored.first(measure.Position()), read);
}

template <class T>
std::vector<u8> SerializeStageDescs(const T& program) {
    ByteWriter measure;
    WriteValue(measure, program);
    std::vector<u8> value(measure.Position());
    ByteWriter writer(value.data());
    WriteValue(writer, program);
    return value;
}

template <class T>
std::optional<Program<T>> DeserializeStageDescs(std::span<const u8> value) {
    return ReadIntoOwnMemory<T>(value, [](ByteReader& reader, T& program) { ReadValue(reader, program); });
}

bool ViewStageDescs(std::span<const u8> value, KernelProgram& program) {
    ByteReader reader(value);
    ReadValue(reader, program);
    return reader.IsWhole();
}

#define STORED_IN_CACHES(T)                                 \
    template std::vector<u8> SerializeStageDescs(const T&); \
    template std::optional<Program<T>> DeserializeStageDescs(std::span<const u8>)
#define STORED_ALONE(Record)                                                                      \
    template void SerializeCompiledProgram(ByteWriter&, const Record&);                           \
    template std::optional<Program<Record>> DeserializeCompiledProgram(std::span<const u8>, u64); \
    STORED_IN_CACHES(Record)

STORED_ALONE(CompiledVsProgram);
STORED_ALONE(CompiledHsProgram);
STORED_ALONE(CompiledDsProgram);
STORED_ALONE(CompiledGsProgram);
STORED_ALONE(CompiledPreGsLinkProgram);
STORED_ALONE(CompiledPsProgram);
STORED_ALONE(CompiledAsProgram);
STORED_ALONE(CompiledMsProgram);
STORED_ALONE(CompiledCsProgram);
STORED_IN_CACHES(PipelineStageDescs);
STORED_IN_CACHES(KernelProgram);
STORED_IN_CACHES(KernelSet);

}  // namespace BRIVO

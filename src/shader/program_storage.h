#pragma once

#include <optional>
#include <span>
#include <vector>

#include "base/byte_stream.h"
#include "shader/program.h"
#include "siblings/compiler_adapter.h"

// The flat form in which shader caches and pipeline libraries store programs: the record as it is, then the
// data that it points to, whose lengths are in the record. Stored bytes may be damaged: reading an incomplete
// program returns nothing.

namespace BRIVO {

// Writes the record of one stage, and what it points to.
template <class Record>
void SerializeCompiledProgram(base::ByteWriter& writer, const Record& program);

// Returns the program at the start of `stored`, with memory of its own. The size of a compute program's
// default constants is stored elsewhere and must be given. Check the program with `IsUsable` before using it.
template <class Record>
std::optional<Program<Record>> DeserializeCompiledProgram(std::span<const u8> stored,
                                                          u64 defaultConstantBytes = 0);

// A program from the compiler adapter's OpenCL interface, with the layout of its arguments.
struct KernelProgram {
    using Statistics = siblings::CompileStatistics;
    siblings::KernelBinaryRecord kernel;
    siblings::SignatureProgram signature;
    Statistics statistics;
};

struct [[gnu::packed]] KernelSetEntry {
    const char* name;
    u8 gap8[48];
    siblings::Array<const u32[3]> array12;  // 56
    u32 gap68;
    siblings::Array<const u32[4]> array16;  // 72
    u32 gap84;
    siblings::Array<const u8> blob;  // 88
    u8 gap100[28];
    const u8* secondBlob;  // 128
    u8 gap136[12];
    u32 secondBlobBytes;  // 148
    u8 gap152[216];
};
static_assert(sizeof(KernelSetEntry) == 368 && offsetof(KernelSetEntry, secondBlobBytes) == 148);

// Named kernels that go into the disk cache together.
struct KernelSet {
    siblings::Array<const u8, u64> blobs[2]{};
    std::vector<KernelSetEntry> entries;
};

// Convert a program to the value that a shader cache stores, and back. `T` is the record of one stage,
// `PipelineStageDescs`, `KernelProgram` or `KernelSet`.
template <class T>
std::vector<u8> SerializeStageDescs(const T& program);
template <class T>
std::optional<Program<T>> DeserializeStageDescs(std::span<const u8> value);
// Like `DeserializeStageDescs`, but without a copy: `program` points into `value`. Returns false if `value`
// is incomplete.
bool ViewStageDescs(std::span<const u8> value, KernelProgram& program);

}  // namespace BRIVO

#pragma once

#include "siblings/compiler.h"

// The compiler adapter module, OmniBridgeModule64.dll: makes compute programs from kernel source and from
// precompiled kernels. It has two interfaces, one for OpenCL and one for SPIR-V, which compiles KZ source.
// Entries may throw, and are called from many threads at once.

namespace siblings {

// The driver's side of an open interface. The module writes its handle when it is initialized.
template <class Entries>
struct CompilerHolder {
    CompilerHandle handle;
    Entries entries;
    u8* status;  // for the module's own use
    u32 interfaceVersion;
    AdapterHardwareRecord features;
    AdapterHardwareBlock hardware;
    PlatformRecord platform;
    u32 isInDriverStore;
    u32 isInitialized;
};

// --- OpenCL ---

struct [[gnu::packed]] OclCompileRequest {
    Array<const u8, u64> code;
    Array<const char, u64> options;
    Array<const char, u64> commandLine;  // of the compiler's front end
    u8 takesViews;                       // the kernel gets its buffers as views, not as addresses
    u8 zero;
};
static_assert(sizeof(OclCompileRequest) == 50);

struct [[gnu::packed]] CompileStatistics {
    u64 value;
    u32 word;
};

// What a compiled kernel needs from the driver: a list of these, each followed by its own fields.
struct PatchToken {
    enum Type : u32 { DataParameter = 17, ThreadPayload = 22, StatelessBuffer = 30 };
    Type type;
    u32 size;  // up to the next token
};

// A value that the driver writes into the kernel's constants.
struct DataParameterToken {
    enum Parameter : u32 {
        LocalSize = 2,
        GlobalSize = 3,
        GroupCount = 4,
        EnqueuedLocalSize = 28,
        StatefulBuffer = 43,  // no value: the kernel accesses a buffer through its binding table
    };
    PatchToken token;
    Parameter parameter;  // tokens of the sizes come in the order X, Y, Z
    u32 argument;
    u32 offset;
};
static_assert(sizeof(DataParameterToken) == 20);

struct ThreadPayloadToken {
    PatchToken token;
    u32 gap8[14];
    u32 argumentsComeFirst;  // in the kernel's constants, before the driver's values
};
static_assert(offsetof(ThreadPayloadToken, argumentsComeFirst) == 64);

struct OclEntries;
using OclCompilerHolder = CompilerHolder<OclEntries>;

struct OclEntries {
    // Returns 0 on success.
    u32 (*Initialize)(const PlatformRecord*, const CompilerPlatformArgs*, const CompilerInitOptions*,
                      OclCompilerHolder*);
    // The result means nothing. The compile has succeeded if the record holds a usable kernel.
    u32 (*Compile)(CompilerHandle, const OclCompileRequest*, SignatureProgram*, KernelBinaryRecord*,
                   CompileStatistics*);
    void* gap2;
    void (*Release)(KernelBinaryRecord*, OclCompilerHolder*, SignatureProgram*, u8* empty24);  // or null
    void* gap4;
    void (*Close)(OclCompilerHolder*);  // or null
};

struct [[gnu::packed]] OclOpenArgs {
    u32 interfaceVersion;
    PlatformRecord platform;
    u32 gap52;
    OclEntries* entries;
};
static_assert(sizeof(OclOpenArgs) == 64 && sizeof(OclEntries) == 6 * 8);

using OpenCompilerOclEntry = void(const OclOpenArgs*);

// --- SPIR-V ---

struct KzArgument {
    // How the kernel reaches a buffer.
    enum Kind : u8 { AsGiven = 1, ByAddress = 3, ByBindingTable = 4 };
    u8 gap0;
    Kind kind;
    u8 gap2[10];
};

// Where in the kernel's constants one of the `payloadValues` belongs.
struct KzPayloadRange {
    u8 isUsed;
    u32 offset;
    u32 size;
};

struct [[gnu::packed]] KzKernelDescription {
    u8 gap0[12];
    // Bit 0 becomes `KernelDescriptor::KernelFlag`.
    u8 flags;  // 12
    u8 gap13[7];
    u32 scratchBytes;  // 20
    u32 word24;
    u8 gap28[20];
    u64 programKey;                     // 48
    Array<const KzArgument> arguments;  // 56
    u8 gap68[20];
    Kernel kernel;  // 88
    // 0, 1 and 2 for 8, 16 and 32 lanes.
    u32 simdCode;  // 100
    u8 gap104;
    u8 usesBarrier;  // 105
    u8 gap106[10];
    u32 localMemoryBytes;  // 116
    // The number of lanes in a thread group.
    u32 lanes;  // 120
    u32 gap124;
    const u8* payload;  // 128
    u8 hasPayload;      // 136
    u8 gap137[7];
    u32 payloadBytes;  // 144
    u8 gap148[116];
    u32 localIdChannels;  // 264
    u32 gap268;
    KzPayloadRange payloadRanges[3];  // 272
    u32 payloadValues[3];             // 308
};
static_assert(sizeof(KzArgument) == 12 && sizeof(KzKernelDescription) == 320 &&
              offsetof(KzKernelDescription, kernel) == 88 && offsetof(KzKernelDescription, payload) == 128 &&
              offsetof(KzKernelDescription, payloadRanges) == 272);

// Owned by the module. Valid until it is released.
struct KzCompileResult {
    u8 gap0[32];
    const KzKernelDescription* description;
    u64 hasProgram;
};

struct SprvEntries;
using SprvCompilerHolder = CompilerHolder<SprvEntries>;

struct SprvEntries {
    // Returns 0 on success.
    u32 (*Initialize)(const PlatformRecord*, const CompilerPlatformArgs*, SprvCompilerHolder*);
    void (*Compile)(CompilerHandle, const u8* source, u32 sourceBytes, const char* options, u64 optionBytes,
                    u64, u64, const KzCompileResult**);
    void* gap2;
    void (*Release)(const KzCompileResult**, SprvCompilerHolder*);  // or null
    void (*Close)(SprvCompilerHolder*);                             // or null
};

struct [[gnu::packed]] SprvOpenArgs {
    PlatformRecord platform;
    SprvEntries* entries;
};
static_assert(sizeof(SprvOpenArgs) == 56 && sizeof(SprvEntries) == 5 * 8);

using OpenCompilerSprvEntry = void(const SprvOpenArgs*);

}  // namespace siblings

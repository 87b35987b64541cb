#pragma once

#include <cstddef>

#include "base/hash.h"
#include "ddi/front_end_block.h"

// The shader-compiler module, zsb64.dll: makes the GPU programs of all shaders, pipeline states, root
// signatures and internal kernels.

namespace siblings {

struct GraphicsCompileInputs;
struct CsCompileOptions;
struct PipelineStageDescs;
struct CompiledCsProgram;
struct KernelBinaryRecord;
struct SignatureProgram;

enum class CompilerHandle : u64 {};

// A block of the module's own data that the GPU needs in its state memory.
struct [[gnu::packed]] CompilerDeviceContext {
    const void* data;
    u32 size;
};

struct SignatureRequest {
    const void* description;
    const u32* samplerValues;  // or null
    bool isRootSignature;
};

// Chooses what a value of a root signature is encoded for.
struct LayoutSelector {
    u64 words[2];
    static constexpr LayoutSelector Views() { return {{0, 1}}; }
    static constexpr LayoutSelector Samplers() { return {{1, 0}}; }
};

// What an internal kernel patches: pairs of destination and source offsets in a template of GPU commands.
struct InternalKernelPatches {
    const void* commands;
    const u32* commandPatches;
    const u32* rootArgumentPatches;  // or null
    const u32* header;
};

struct [[gnu::packed]] CompilerPlatformArgs {
    u8 hardware[ddi::HardwareTableSize];
    u32 profileFlags;
    u32 zero;
    u32 features[56];
};
static_assert(sizeof(CompilerPlatformArgs) == 3304 && offsetof(CompilerPlatformArgs, features) == 3080);

struct CompilerInitOptions {
    u32 zero;
    bool isInstrumented;
};

struct CompilerObject;

// Programs are written from the record's module part on, where an entry takes `part`, and whole where it
// takes `record`. The module owns what it has filled until the release entry of the same kind gets it back.
using CompileShaderEntry = void(CompilerHandle, const void* bytecode, const ShaderHash128*,
                                const SignatureProgram*, u32 creationWord, void* part);
using CompileShaderEntry2 = void(CompilerHandle, const void* bytecode, const ShaderHash128*,
                                 const SignatureProgram*, u64 creationValue, u32 creationWord, void* part);
using CompileStageEntry = void(CompilerHandle, const GraphicsCompileInputs*, void* record);
using ReleaseProgramEntry = void(void* part, void* record);
using ReleaseRecordEntry = void(void* record);

// Read by slot. Entries may throw, and are called from many threads at once.
struct CompilerEntries {
    bool (*Initialize)(const ddi::PlatformDescription*, const CompilerPlatformArgs*,
                       const CompilerInitOptions*,
                       CompilerObject*);         // 0
    void (*Close)(CompilerObject*);              // 1
    CompileShaderEntry* CompileVsShader;         // 2
    CompileStageEntry* CompileVsStage;           // 3
    ReleaseProgramEntry* ReleaseVsProgram;       // 4
    ReleaseRecordEntry* ReleaseCachedVsProgram;  // 5
    CompileStageEntry* CompilePreGsLinkStage;    // 6
    CompileShaderEntry2* CompileGsShader;        // 7
    CompileStageEntry* CompileGsStage;           // 8
    void (*CompileGsShaderWithStreamOutput)(CompilerHandle, const void* bytecode, const ShaderHash128*,
                                            const SignatureProgram*, const void* creationRecord,
                                            u64 creationValue, u32 creationWord, void* part);  // 9
    void* gap10;
    ReleaseProgramEntry* ReleaseGsProgram;       // 11
    ReleaseRecordEntry* ReleaseCachedGsProgram;  // 12
    CompileShaderEntry* CompilePsShader;         // 13
    CompileStageEntry* CompilePsStage;           // 14
    ReleaseProgramEntry* ReleasePsProgram;       // 15
    ReleaseRecordEntry* ReleaseCachedPsProgram;  // 16
    CompileShaderEntry2* CompileHsShader;        // 17
    CompileStageEntry* CompileHsStage;           // 18
    ReleaseProgramEntry* ReleaseHsProgram;       // 19
    ReleaseRecordEntry* ReleaseCachedHsProgram;  // 20
    CompileShaderEntry2* CompileDsShader;        // 21
    CompileStageEntry* CompileDsStage;           // 22
    ReleaseProgramEntry* ReleaseDsProgram;       // 23
    ReleaseRecordEntry* ReleaseCachedDsProgram;  // 24
    void (*CompileCsProgram)(CompilerHandle, const void* program, const ShaderHash128*,
                             const SignatureProgram*, u32 creationWord, const CsCompileOptions*,
                             void* part);        // 25
    ReleaseProgramEntry* ReleaseCsProgram;       // 26
    CompileShaderEntry2* CompileAsShader;        // 27
    void* gap28[2];                              //
    ReleaseRecordEntry* ReleaseCachedAsProgram;  // 30
    CompileShaderEntry2* CompileMsShader;        // 31
    void* gap32[2];                              //
    ReleaseRecordEntry* ReleaseCachedMsProgram;  // 34
    void (*CompileGraphicsPipeline)(CompilerHandle, const GraphicsCompileInputs*, PipelineStageDescs*,
                                    const SignatureProgram*, const void* description);  // 35
    void (*ReleaseGraphicsPrograms)(PipelineStageDescs*);                               // 36
    void (*CreateKernelFromCsProgram)(CompilerHandle, const CompiledCsProgram*, KernelBinaryRecord*,
                                      const SignatureProgram*);                                  // 37
    void (*ReleaseKernelCsProgram)(KernelBinaryRecord*);                                         // 38
    void (*CreateSignatureProgram)(CompilerHandle, const SignatureRequest*, SignatureProgram*);  // 39
    void (*ReleaseSignatureProgram)(SignatureProgram*);                                          // 40
    void (*CreateDeviceContext)(CompilerHandle, u32 kind, CompilerDeviceContext**);  // 41, of kind 2
    void (*DestroyDeviceContext)(CompilerDeviceContext**);                           // 42
    u32 (*QueryRootLayoutOffset)(CompilerHandle, u32 value, const LayoutSelector*);  // 43
    void (*CompileInternalKernel)(CompilerHandle, const void* shader, void* scratch128,
                                  const InternalKernelPatches*,
                                  KernelBinaryRecord*);     // 44
    void (*ReleaseInternalCsProgram)(KernelBinaryRecord*);  // 45
    void* gap46[6];
};
static_assert(sizeof(CompilerEntries) == 52 * 8);
static_assert(offsetof(CompilerEntries, ReleaseGsProgram) == 11 * 8 &&
              offsetof(CompilerEntries, CompileCsProgram) == 25 * 8 &&
              offsetof(CompilerEntries, CompileMsShader) == 31 * 8 &&
              offsetof(CompilerEntries, CompileGraphicsPipeline) == 35 * 8 &&
              offsetof(CompilerEntries, QueryRootLayoutOffset) == 43 * 8);

// The driver's side of an open module. The module writes its handle when it is initialised.
struct CompilerObject {
    CompilerHandle handle;
    CompilerEntries entries;
};

struct [[gnu::packed]] CompilerOpenArgs {
    static constexpr u32 Version = 0x000C0002;
    u32 interfaceVersion;
    ddi::PlatformDescription platform;
    CompilerEntries* entries;
};
static_assert(sizeof(CompilerOpenArgs) == 60 && offsetof(CompilerOpenArgs, entries) == 52);

using OpenCompiler12Entry = void(const CompilerOpenArgs*);

}  // namespace siblings

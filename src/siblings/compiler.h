#pragma once

#include <cstddef>

#include "ddi/front_end_block.h"
#include "siblings/compile_inputs.h"

// The shader-compiler module, zsb64.dll: makes the GPU programs of pipeline states and internal kernels, and
// lays out the arguments of root signatures.

namespace siblings {

enum class CompilerHandle : u64 {};

// The parts of the front end's adapter block that the compiler modules get copies of.
using PlatformRecord = ddi::PlatformDescription;
using AdapterHardwareBlock = decltype(ddi::FrontEndAdapterBlock::hardware);
using AdapterHardwareRecord = decltype(ddi::FrontEndAdapterBlock::features);

// Data of the module that the driver copies into GPU memory.
struct [[gnu::packed]] CompilerDeviceContext {
    const void* data;
    u32 size;
};

struct SignatureRequest {
    const void* description;
    const u32* samplerValues;  // or null
    bool isRootSignature;
};

// Tells `QueryRootLayoutOffset` whether to encode an offset for views or for samplers.
struct LayoutSelector {
    u64 words[2];
    static constexpr LayoutSelector Views() { return {{0, 1}}; }
    static constexpr LayoutSelector Samplers() { return {{1, 0}}; }
};

// What an internal kernel generates GPU commands from: a template, and patches for it and for its root
// arguments. A patch is a pair of offsets: where a dword goes, and where in an argument record it comes from.
struct InternalKernelPatches {
    const void* commands;
    const void* commandPatches;
    const void* rootArgumentPatches;  // or null
    const void* header;
    u32 bytes[4];  // the sizes of these four buffers, which the kernel reads as t0 to t3
};

// The kernel's root signature, then working memory for the module.
struct InternalKernelScratch {
    SignatureProgram signature;
    u8 rest[23];
};
static_assert(sizeof(InternalKernelScratch) == 128);

struct [[gnu::packed]] CompilerPlatformArgs {
    AdapterHardwareBlock hardware;
    u32 profileFlags;
    u32 zero;
    AdapterHardwareRecord features;
};
static_assert(sizeof(CompilerPlatformArgs) == 3304 && offsetof(CompilerPlatformArgs, features) == 3080);

struct CompilerInitOptions {
    u32 zero;
    bool isInstrumented;
};

struct CompilerObject;

// The rest of a program record from its `moduleProgram` on: what the module fills for a shader object or a
// compute program.
template <class Record>
struct ModulePart;

// The module owns what a compile entry has filled in, until the release entry of the same kind gets it back.
template <class Record>
using CompileShader = void(CompilerHandle, const void* code, const ShaderHash128*, const SignatureProgram*,
                           u32 creationFlags, ModulePart<Record>*);
template <class Record>
using CompileShaderWithSignatures = void(CompilerHandle, const void* code, const ShaderHash128*,
                                         const SignatureProgram*, const void* signatures, u32 creationFlags,
                                         ModulePart<Record>*);
using CompileStreamOutputShader = void(CompilerHandle, const void* code, const ShaderHash128*,
                                       const SignatureProgram*, const void* creationRecord,
                                       const void* signatures, u32 creationFlags,
                                       ModulePart<CompiledGsProgram>*);
using CompileComputeEntry = void(CompilerHandle, const void* code, const ShaderHash128*,
                                 const SignatureProgram*, u32 creationFlags, const CsCompileOptions*,
                                 ModulePart<CompiledCsProgram>*);
template <class Record>
using CompileStage = void(CompilerHandle, const GraphicsCompileInputs*, Record*);
template <class Record>
using ReleaseShader = void(ModulePart<Record>*, Record*);
template <class Record>
using Release = void(Record*);
using CompilePipeline = void(CompilerHandle, const LinkedCompileInput*, PipelineStageDescs*,
                             const SignatureProgram*, const PipelineDescription*);
using CreateKernel = void(CompilerHandle, const CompiledCsProgram*, KernelBinaryRecord*,
                          const SignatureProgram*);
using CompileKernel = void(CompilerHandle, const void* code, InternalKernelScratch*,
                           const InternalKernelPatches*, KernelBinaryRecord*);
using InitializeCompiler = bool(const PlatformRecord*, const CompilerPlatformArgs*,
                                const CompilerInitOptions*, CompilerObject*);

// The position of an entry is its slot number. Entries may throw, and are called from many threads at once.
struct ShaderCompilerEntryTable {
    InitializeCompiler* Initialize;                                   // 0
    void (*Close)(CompilerObject*);                                   // 1
    CompileShader<CompiledVsProgram>* CompileVsShader;                // 2
    CompileStage<CompiledVsProgram>* CompileVsStage;                  // 3
    ReleaseShader<CompiledVsProgram>* ReleaseVsProgram;               // 4
    Release<CompiledVsProgram>* ReleaseCachedVsProgram;               // 5
    CompileStage<CompiledPreGsLinkProgram>* CompilePreGsLinkStage;    // 6
    CompileShaderWithSignatures<CompiledGsProgram>* CompileGsShader;  // 7
    CompileStage<CompiledGsProgram>* CompileGsStage;                  // 8
    CompileStreamOutputShader* CompileGsShaderWithStreamOutput;       // 9
    void* gap10;
    ReleaseShader<CompiledGsProgram>* ReleaseGsProgram;               // 11
    Release<CompiledGsProgram>* ReleaseCachedGsProgram;               // 12
    CompileShader<CompiledPsProgram>* CompilePsShader;                // 13
    CompileStage<CompiledPsProgram>* CompilePsStage;                  // 14
    ReleaseShader<CompiledPsProgram>* ReleasePsProgram;               // 15
    Release<CompiledPsProgram>* ReleaseCachedPsProgram;               // 16
    CompileShaderWithSignatures<CompiledHsProgram>* CompileHsShader;  // 17
    CompileStage<CompiledHsProgram>* CompileHsStage;                  // 18
    ReleaseShader<CompiledHsProgram>* ReleaseHsProgram;               // 19
    Release<CompiledHsProgram>* ReleaseCachedHsProgram;               // 20
    CompileShaderWithSignatures<CompiledDsProgram>* CompileDsShader;  // 21
    CompileStage<CompiledDsProgram>* CompileDsStage;                  // 22
    ReleaseShader<CompiledDsProgram>* ReleaseDsProgram;               // 23
    Release<CompiledDsProgram>* ReleaseCachedDsProgram;               // 24
    CompileComputeEntry* CompileCsProgram;                            // 25
    ReleaseShader<CompiledCsProgram>* ReleaseCsProgram;               // 26
    CompileShaderWithSignatures<CompiledAsProgram>* CompileAsShader;  // 27
    void* gap28[2];
    Release<CompiledAsProgram>* ReleaseCachedAsProgram;               // 30
    CompileShaderWithSignatures<CompiledMsProgram>* CompileMsShader;  // 31
    void* gap32[2];
    Release<CompiledMsProgram>* ReleaseCachedMsProgram;                                          // 34
    CompilePipeline* CompileGraphicsPipeline;                                                    // 35
    Release<PipelineStageDescs>* ReleaseGraphicsPrograms;                                        // 36
    CreateKernel* CreateKernelFromCsProgram;                                                     // 37
    Release<KernelBinaryRecord>* ReleaseKernelCsProgram;                                         // 38
    void (*CreateSignatureProgram)(CompilerHandle, const SignatureRequest*, SignatureProgram*);  // 39
    Release<SignatureProgram>* ReleaseSignatureProgram;                                          // 40
    // The driver requests kind 2: the routine with which preempted GPU threads save their state.
    void (*CreateDeviceContext)(CompilerHandle, u32 kind, CompilerDeviceContext**);  // 41
    Release<CompilerDeviceContext*>* DestroyDeviceContext;                           // 42
    u32 (*QueryRootLayoutOffset)(CompilerHandle, u32 value, const LayoutSelector*);  // 43
    CompileKernel* CompileInternalKernel;                                            // 44
    Release<KernelBinaryRecord>* ReleaseInternalCsProgram;                           // 45
    void* gap46[6];
};
static_assert(sizeof(ShaderCompilerEntryTable) == 52 * 8);
static_assert(offsetof(ShaderCompilerEntryTable, ReleaseGsProgram) == 11 * 8 &&
              offsetof(ShaderCompilerEntryTable, CompileCsProgram) == 25 * 8 &&
              offsetof(ShaderCompilerEntryTable, CompileMsShader) == 31 * 8 &&
              offsetof(ShaderCompilerEntryTable, CompileGraphicsPipeline) == 35 * 8 &&
              offsetof(ShaderCompilerEntryTable, QueryRootLayoutOffset) == 43 * 8);

// The driver's side of an open module. The module writes its handle when it is initialized.
struct CompilerObject {
    CompilerHandle handle;
    ShaderCompilerEntryTable entries;
    u8* status;  // a byte for the module's own use
    const void* adapter;
};

struct [[gnu::packed]] CompilerOpenArgs {
    static constexpr u32 Version = 0x000C0002;
    u32 interfaceVersion;
    PlatformRecord platform;
    ShaderCompilerEntryTable* entries;
};
static_assert(sizeof(CompilerOpenArgs) == 60 && offsetof(CompilerOpenArgs, entries) == 52);

using OpenCompiler12Entry = void(const CompilerOpenArgs*);

}  // namespace siblings

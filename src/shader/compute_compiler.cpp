#include "shader/compute_compiler.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/table.h"
#include "base/word_list.h"

namespace BRIVO {

using siblings::CompiledCsProgram;
using siblings::CsCompileOptions;

namespace {

// Shaders whose programs are never cached, by the hash of their code. The list is incomplete.
constexpr u64 NoCacheShaderSet[] = {0xF4796335ED72DB42, 0x7F278343531CC4D3, 0x2DF144A3271C736C,
                                    0x558CF7F55EC5359A, 0x5A32DE663BF28346, 0x246A50AB665B496F};

// Shaders that run better with 32 lanes.
constexpr ShaderHash128 ForcedSimd32Shaders[] = {
    {0xF54BABCFD0B08C1B, 0x0ACFDA59288390CD},
    {0xDBF7050C84912564, 0x5A63208F4014C77B},
    {0xD5173D7F73F1BEB2, 0x6E2FF2F049B5E8A5},
};

// The key of a program in `compiled_`. It covers everything that the compiler is given, while `programKey`,
// the key in the runtime's cache, leaves some of it out.
u64 WholeKey(u64 programKey, const ComputeSource& source, const ComputeTarget& target) {
    const u64 parts[] = {programKey,
                         source.shaderHash.low,
                         source.shaderHash.high,
                         source.creationFlags,
                         source.simdWidth,
                         reinterpret_cast<u64>(source.replacementBytecode),
                         source.signatureIdentity,
                         target.signatureIdentity};
    return CityHash64(parts, sizeof parts);
}

// The size of a program's constants without the root arguments and those that the driver writes.
u32 DefaultConstantBytes(const CompiledCsProgram& program, const siblings::SignatureProgram* signature) {
    const u64 arguments = signature != nullptr ? base::AlignUp<u64>(signature->argumentBytes, 32) : 0;
    const u64 others = u64{program.tail.driverConstantSlots} * 32 + arguments;
    return program.constantBytes > others ? static_cast<u32>(program.constantBytes - others) : 0;
}

}  // namespace

ComputeProgramState ComputeCompiler::CompileComputeShader(const ComputeSource& source,
                                                          const ComputeTarget& target) {
    const u64 pipeline = target.runtimePipeline;
    const bool isCached = !base::Contains(NoCacheShaderSet, source.bytecodeHash);
    const auto* stored = target.stored != nullptr ? target.stored : source.fromLibrary.get();
    const bool isStored = stored != nullptr && !target.isRebuilt;
    const u32 compileMode = isCached ? target.compileMode : 0;
    // The cache is searched first: a program found there needs no entry in `compiled_`.
    if (isCached && (compileMode != 0 || !isStored)) {
        const u64 finalKey = HashComputeProgramKey(source, target, 0);
        auto cached = cache_.LoadProgramFromShaderCache<CompiledCsProgram>(pipeline, finalKey);
        if (cached.program) {
            TryReplacement(source, target, 0);
            return {std::move(*cached.program), 0};
        }
        if (auto shared = compiled_.Find(WholeKey(finalKey, source, target))) return {std::move(*shared), 0};
    }
    if (isStored) return {*stored, compileMode};

    const u64 key = HashComputeProgramKey(source, target, compileMode);
    bool isCompiled = false;
    const auto make = [&] {
        isCompiled = true;
        auto program = Place(CompileSource(source, target, compileMode), target);
        CompiledCsProgram& record = program.record;
        record.head.programKey = key;
        // The module laid the constants out for the shader's root signature, which may have more arguments
        // than the pipeline state's.
        const u32 given = DefaultConstantBytes(record, source.signature);
        if (given < record.defaultConstants.count) record.defaultConstants.count = given;
        return program;
    };
    if (!isCached) return {make(), compileMode};
    const auto loadOrMake = [&] {
        auto program = cache_.LoadOrMake<CompiledCsProgram>(pipeline, key, make);
        if (!isCompiled) TryReplacement(source, target, compileMode);
        return program;
    };
    return {compiled_.GetOrMake(WholeKey(key, source, target), loadOrMake), compileMode};
}

Program<CompiledCsProgram> ComputeCompiler::Place(const Program<CompiledCsProgram>& program,
                                                  const ComputeTarget& target) const {
    auto kernel =
        BuildKernelBinaryRecord(compiler_, target.signature, program, settings_.instrumentationContext);
    CompiledCsProgram& record = kernel.record.program;
    record.defaultConstants.count = DefaultConstantBytes(record, target.signature);
    return {record, std::move(kernel.memory)};
}

Program<CompiledCsProgram> ComputeCompiler::CompileInternalKernel(
    std::span<const u32> code, const siblings::SignatureProgram& signature,
    const siblings::InternalKernelPatches& patches) const {
    const u64 key = HashInternalKernelKey(code, signature, patches);
    return cache_.LoadOrMake<CompiledCsProgram>(0, key, [&] {
        siblings::InternalKernelScratch scratch{signature, {}};
        auto kernel = Compile<&ShaderCompilerEntryTable::CompileInternalKernel>(compiler_, code.data(),
                                                                                &scratch, &patches);
        CompiledCsProgram& record = kernel.record.program;
        record.head.programKey = key;
        record.defaultConstants.count = DefaultConstantBytes(record, &signature);
        return Program<CompiledCsProgram>{record, std::move(kernel.memory)};
    });
}

// Hashes contents, not addresses: those differ from process to process.
u64 ComputeCompiler::HashInternalKernelKey(std::span<const u32> code,
                                           const siblings::SignatureProgram& signature,
                                           const siblings::InternalKernelPatches& patches) const {
    base::WordList words;
    const auto add = [&](const void* bytes, u64 size) {
        words.Add64(size != 0 ? CityHash64(bytes, size) : 0);
    };
    words.Add(settings_.moduleStamps, std::size(settings_.moduleStamps));
    add(code.data(), code.size_bytes());
    add(signature.parameterOffsets, signature.parameterOffsetBytes);
    const u32* size = patches.bytes;
    for (const void* part :
         {patches.commands, patches.commandPatches, patches.rootArgumentPatches, patches.header})
        add(part, *size++);
    return words.Hash64();
}

u64 ComputeCompiler::HashComputeProgramKey(const ComputeSource& source, const ComputeTarget& target,
                                           u32 compileMode) const {
    u32 words[16];
    u32* end = words;
    const auto add64 = [&](u64 value) {
        *end++ = static_cast<u32>(value);
        *end++ = static_cast<u32>(value >> 32);
    };
    *end++ = sizeof(CompiledCsProgram);
    for (const i64 stamp : settings_.moduleStamps) add64(static_cast<u64>(stamp));
    add64(source.bytecodeHash);
    *end++ = 0;  // an option of the shader that nothing sets
    if (target.signature != nullptr) add64(target.signatureHash);
    if (!target.options.empty()) add64(CityHash64(target.options.data(), target.options.size_bytes()));
    *end++ = compileMode;
    return CityHash64(words, static_cast<std::size_t>(end - words) * sizeof(u32));
}

Program<CompiledCsProgram> ComputeCompiler::CompileSource(const ComputeSource& source,
                                                          const ComputeTarget& target,
                                                          u32 compileMode) const {
    CsCompileOptions options{.shader = source.shaderHash};
    if (settings_.widensKnownShaders && base::Contains(ForcedSimd32Shaders, source.shaderHash)) {
        options.simdWidth = 32;
    } else {
        options.entries = {target.options.data(), static_cast<u32>(target.options.size())};
        options.compileMode = compileMode;
    }
    if (source.simdWidth != 0) options.simdWidth = source.simdWidth;
    const void* code = source.replacementBytecode != nullptr ? source.replacementBytecode : source.bytecode;
    return Compile<&ShaderCompilerEntryTable::CompileCsProgram>(
        compiler_, code, &source.shaderHash, source.signature, source.creationFlags, &options);
}

}  // namespace BRIVO

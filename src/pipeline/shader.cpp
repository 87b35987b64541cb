#include "pipeline/shader.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/root_signature.h"
#include "shader/linked_key.h"

namespace BRIVO {

namespace {

u64 HashCode(const u32* code) {
    return code != nullptr ? CityHash64(code, u64{code[1]} * sizeof(u32)) : 0;
}

const siblings::SignatureProgram* LayoutFor(const ddi::CreateShaderArguments& arguments) {
    return &ObjectFromHandle<const RootSignature>(arguments.rootSignature).Layout();
}

ComputeSource SourceOf(const ApplicationProfile& profile, const ddi::CreateShaderArguments& arguments) {
    const u32* simdWidth = profile.ShaderSimdOverrides.Find(arguments.hash);
    const u32* const* replacement = profile.ShaderReplacements.Find(arguments.hash);
    return {.code = arguments.code,
            .codeHash = HashCode(arguments.code),
            .hash = arguments.hash,
            .creationWord = arguments.word,
            .signature = LayoutFor(arguments),
            .signatureIdentity = ObjectFromHandle<const RootSignature>(arguments.rootSignature).Identity(),
            .simdWidth = simdWidth != nullptr ? *simdWidth : 0,
            .replacement = replacement != nullptr ? *replacement : nullptr};
}

u64 HashCreation(const ddi::CreateShaderArguments& arguments, u64 more) {
    const u64 parts[] = {arguments.hash.low, arguments.hash.high, arguments.value, arguments.word, more};
    return CityHash64(parts, sizeof parts);
}

template <class Record>
constexpr bool TakesValue(siblings::CompileShaderWithValue<Record>* ShaderCompilerEntryTable::*) {
    return true;
}
template <class Record>
constexpr bool TakesValue(siblings::CompileShader<Record>* ShaderCompilerEntryTable::*) {
    return false;
}

// What the compiler module makes of a shader, and the share in its memory.
struct ModuleShader {
    u64 name;
    std::shared_ptr<const void> memory;
};
using CreateModuleShader = ModuleShader(const ShaderCompiler& compiler, const u32* code,
                                        const ddi::CreateShaderArguments& arguments);

template <auto Entry>
ModuleShader CreateBy(const ShaderCompiler& compiler, const u32* code,
                      const ddi::CreateShaderArguments& arguments) {
    const auto compile = [&](auto... values) {
        return Compile<Entry>(compiler, code, &arguments.hash, LayoutFor(arguments), values...);
    };
    const auto program = [&] {
        if constexpr (TakesValue(Entry)) {
            return compile(arguments.value, arguments.word);
        } else {
            return compile(arguments.word);
        }
    }();
    return {program.record.head.moduleProgram, program.memory};
}

CreateModuleShader* CreationOf(ddi::ShaderKind kind) {
    using enum ddi::ShaderKind;
    using E = ShaderCompilerEntryTable;
    switch (kind) {
        case Pixel:
            return CreateBy<&E::CompilePsShader>;
        case Vertex:
            return CreateBy<&E::CompileVsShader>;
        case Geometry:
            return CreateBy<&E::CompileGsShader>;
        case Hull:
            return CreateBy<&E::CompileHsShader>;
        case Domain:
            return CreateBy<&E::CompileDsShader>;
        case Mesh:
            return CreateBy<&E::CompileMsShader>;
        case Amplification:
            return CreateBy<&E::CompileAsShader>;
        case Compute:
            break;
    }
    throw Exception(E_INVALIDARG);
}

}  // namespace

ComputeShader::ComputeShader(const Device& device, const ddi::CreateShaderArguments& arguments)
    : Shader{ddi::ShaderKind::Compute}, source(SourceOf(device.adapter.profile, arguments)) {}

GraphicsShader::GraphicsShader(Device& device, ddi::ShaderKind ofKind,
                               const ddi::CreateShaderArguments& arguments)
    : Shader{ofKind}, source{.hash = arguments.hash, .creationHash = HashCreation(arguments, 0)} {
    ApplicationProfile& profile = device.adapter.profile;
    const u32* code = arguments.code;
    if (kind == ddi::ShaderKind::Pixel) {
        if (const u32* const* replacement = profile.ShaderReplacements.Find(source.hash)) code = *replacement;
        if (const u32* simdWidth = profile.ShaderSimdOverrides.Find(source.hash))
            source.simdWidth = *simdWidth;
    }
    source.codeHash = HashCode(code);
    ModuleShader shader = CreationOf(kind)(device.adapter.compiler, code, arguments);
    source.moduleShader = shader.name;
    memory_ = std::move(shader.memory);
    if (kind == ddi::ShaderKind::Pixel && profile.PixelShaderTracking && arguments.code != nullptr)
        isTracked = profile.PixelShaders.Match(arguments.code);
}

GraphicsShader::GraphicsShader(Device& device, const ddi::CreateStreamOutputShaderArguments& arguments,
                               u32 creationWord)
    : Shader{ddi::ShaderKind::Geometry} {
    const auto& [shader, declaration] = arguments;
    streamOutput_ = {{declaration.entries, declaration.entries + declaration.entryCount},
                     {declaration.strides, declaration.strides + declaration.strideCount},
                     declaration.rasterizedStream};
    if (shader.code != nullptr) codeCopy_.assign(shader.code, shader.code + shader.code[1]);
    const u32* code = shader.code != nullptr ? codeCopy_.data() : nullptr;
    auto made = Compile<&ShaderCompilerEntryTable::CompileGsShaderWithStreamOutput>(
        device.adapter.compiler, code, &shader.hash, LayoutFor(shader), &arguments, shader.value,
        creationWord);
    source = {
        .moduleShader = made.record.head.moduleProgram,
        .codeHash = HashCode(shader.code),
        .hash = shader.hash,
        .creationHash = HashCreation(shader, u64{creationWord} << 32 | HashStreamOutputDecl(streamOutput_)),
        .streamOutput = &streamOutput_};
    memory_ = std::move(made.memory);
}

}  // namespace BRIVO

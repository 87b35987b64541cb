#include "pipeline/shader.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/pipeline_blob.h"
#include "pipeline/pipeline_library.h"
#include "pipeline/root_signature.h"
#include "shader/linked_key.h"

namespace BRIVO {

namespace {

const siblings::SignatureProgram* LayoutFor(const ddi::CreateShaderArguments& arguments) {
    return &ObjectFromHandle<const RootSignature>(arguments.rootSignature).Layout();
}

// Null if the library has no valid program: the shader is then compiled.
std::shared_ptr<const Program<siblings::CompiledCsProgram>> ProgramFromLibrary(
    const ddi::CreateShaderArguments& arguments) {
    const auto& [handle, index] = arguments.library;
    if (handle == nullptr) return nullptr;
    const auto& library = ObjectFromHandle<const PipelineLibrary>(handle);
    auto program = FindComputeProgramInBlob(library.BlobOf(index));
    if (!program) return nullptr;
    return std::make_shared<Program<siblings::CompiledCsProgram>>(std::move(*program));
}

// Applies the SIMD width that the application's profile sets for a compute or pixel shader.
template <class Source>
void ApplyForcedSimdWidth(const ApplicationProfile& profile, Source& source) {
    if (const u32* simdWidth = profile.ShaderSimdOverrides.Find(source.shaderHash))
        source.simdWidth = *simdWidth;
}

ComputeSource SourceOf(const ApplicationProfile& profile, const ddi::CreateShaderArguments& arguments) {
    const u32* const* replacement = profile.ShaderReplacements.Find(arguments.hash);
    ComputeSource source{
        .bytecode = arguments.code,
        .bytecodeHash = HashShaderCode(arguments.code),
        .shaderHash = arguments.hash,
        .creationFlags = arguments.creationFlags,
        .signature = LayoutFor(arguments),
        .signatureIdentity = ObjectFromHandle<const RootSignature>(arguments.rootSignature).Identity(),
        .replacementBytecode = replacement != nullptr ? *replacement : nullptr,
        .fromLibrary = ProgramFromLibrary(arguments)};
    ApplyForcedSimdWidth(profile, source);
    return source;
}

// Leaves out the input and output signatures: their addresses vary, and the code declares the same inputs and
// outputs.
u64 HashCreation(const ddi::CreateShaderArguments& arguments, u64 more = 0) {
    const u64 parts[] = {arguments.hash.low, arguments.hash.high, arguments.creationFlags, more};
    return CityHash64(parts, sizeof parts);
}

template <class Record>
constexpr bool TakesSignatures(siblings::CompileShaderWithSignatures<Record>* ShaderCompilerEntryTable::*) {
    return true;
}
template <class Record>
constexpr bool TakesSignatures(siblings::CompileShader<Record>* ShaderCompilerEntryTable::*) {
    return false;
}

template <auto Entry>
ModuleShader CreateBy(const ShaderCompiler& compiler, const siblings::SignatureProgram* signature,
                      const ddi::CreateShaderArguments& arguments) {
    const auto compile = [&](auto... values) {
        return Compile<Entry>(compiler, arguments.code, &arguments.hash, signature, values...);
    };
    const auto program = [&] {
        if constexpr (TakesSignatures(Entry)) {
            return compile(arguments.signatures, arguments.creationFlags);
        } else {
            return compile(arguments.creationFlags);
        }
    }();
    return {program.record.head.moduleProgram, program.memory};
}

}  // namespace

u64 HashShaderCode(const u32* code) {
    return code != nullptr ? CityHash64(code, u64{code[1]} * sizeof(u32)) : 0;
}

ModuleShader CreateModuleShader(const ShaderCompiler& compiler, ddi::ShaderKind kind,
                                const siblings::SignatureProgram* signature,
                                const ddi::CreateShaderArguments& arguments) {
    using enum ddi::ShaderKind;
    using E = ShaderCompilerEntryTable;
    switch (kind) {
        case Pixel:
            return CreateBy<&E::CompilePsShader>(compiler, signature, arguments);
        case Vertex:
            return CreateBy<&E::CompileVsShader>(compiler, signature, arguments);
        case Geometry:
            return CreateBy<&E::CompileGsShader>(compiler, signature, arguments);
        case Hull:
            return CreateBy<&E::CompileHsShader>(compiler, signature, arguments);
        case Domain:
            return CreateBy<&E::CompileDsShader>(compiler, signature, arguments);
        case Mesh:
            return CreateBy<&E::CompileMsShader>(compiler, signature, arguments);
        case Amplification:
            return CreateBy<&E::CompileAsShader>(compiler, signature, arguments);
        case Compute:
            break;
    }
    throw Exception(E_INVALIDARG);
}

ComputeShader::ComputeShader(const Device& device, const ddi::CreateShaderArguments& arguments)
    : Shader{ddi::ShaderKind::Compute}, source(SourceOf(device.adapter.profile, arguments)) {}

GraphicsShader::GraphicsShader(Device& device, ddi::ShaderKind ofKind,
                               const ddi::CreateShaderArguments& arguments)
    : Shader{ofKind}, source{.shaderHash = arguments.hash, .creationHash = HashCreation(arguments)} {
    ApplicationProfile& profile = device.adapter.profile;
    ddi::CreateShaderArguments used = arguments;
    if (kind == ddi::ShaderKind::Pixel) {
        if (const u32* const* replacement = profile.ShaderReplacements.Find(source.shaderHash))
            used.code = *replacement;
        ApplyForcedSimdWidth(profile, source);
    }
    source.bytecodeHash = HashShaderCode(used.code);
    ModuleShader shader = CreateModuleShader(device.adapter.compiler, kind, LayoutFor(arguments), used);
    source.moduleShader = shader.name;
    memory_ = std::move(shader.memory);
    if (kind == ddi::ShaderKind::Pixel && profile.PixelShaderTracking && arguments.code != nullptr)
        isTracked = profile.PixelShaders.Match(arguments.code);
}

GraphicsShader::GraphicsShader(Device& device, const ddi::CreateStreamOutputShaderArguments& arguments,
                               u32 creationFlags)
    : Shader{ddi::ShaderKind::Geometry} {
    const auto& [shader, declaration] = arguments;
    streamOutput_ = {{declaration.entries, declaration.entries + declaration.entryCount},
                     {declaration.strides, declaration.strides + declaration.strideCount},
                     declaration.rasterizedStream};
    if (shader.code != nullptr) bytecodeCopy_.assign(shader.code, shader.code + shader.code[1]);
    const u32* code = shader.code != nullptr ? bytecodeCopy_.data() : nullptr;
    auto made = Compile<&ShaderCompilerEntryTable::CompileGsShaderWithStreamOutput>(
        device.adapter.compiler, code, &shader.hash, LayoutFor(shader), &arguments, shader.signatures,
        creationFlags);
    source = {
        .moduleShader = made.record.head.moduleProgram,
        .bytecodeHash = HashShaderCode(shader.code),
        .shaderHash = shader.hash,
        .creationHash = HashCreation(shader, u64{creationFlags} << 32 | HashStreamOutputDecl(streamOutput_)),
        .streamOutput = &streamOutput_};
    memory_ = std::move(made.memory);
}

}  // namespace BRIVO

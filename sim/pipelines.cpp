#include "sim/pipelines.h"

namespace sim {

namespace {

std::vector<u32> WithHead(std::vector<u32> body) {
    body.insert(body.begin(), {0x00050051, static_cast<u32>(body.size()) + 2});
    return body;
}

}  // namespace

void LendShaderCache(const Device& device) {
    constexpr u32 ShaderCacheOption = 10;
    const ddi::ShaderCacheCallbacks& callbacks = device.GetRuntime().shaderCacheCallbacks;
    if (Failed(device.Call(slot::SetDeviceOptionData, ShaderCacheOption, &callbacks, sizeof callbacks)))
        throw std::runtime_error("The device does not take the shader cache.");
}

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
               slot::CreateShaderSlot create, ShaderHash128 hash)
    : device_(device), code_(WithHead(std::move(body))) {
    Create(signature, create, hash);
}

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
               ddi::LibraryReference entry)
    : device_(device), code_(WithHead(std::move(body))) {
    Create(signature, slot::CreateComputeShader, {}, entry);
}

Shader::Shader(const Device& device, const RootSignature& signature, Tokens tokens)
    : device_(device), code_(tokens.stream.begin(), tokens.stream.end()) {
    Create(signature, slot::CreateComputeShader, {});
}

void Shader::Create(const RootSignature& signature, slot::CreateShaderSlot create, ShaderHash128 hash,
                    ddi::LibraryReference entry) {
    constexpr u64 IgnoredHalf = 0xCDCDCDCD'00000000;
    const ddi::CreateShaderArguments arguments{{.rootSignature = signature.Handle(),
                                                .code = code_.data(),
                                                .library = entry.library,
                                                .libraryKey = IgnoredHalf | entry.index},
                                               hash};
    device_.Call(create, &arguments, Handle());
}

Shader::~Shader() {
    device_.Call(slot::DestroyShader, Handle());
}

std::vector<u8> PipelineLibrary::Serialize() const {
    constexpr std::size_t GuardBytes = 64;
    constexpr u8 Garbage = 0xCD;
    const u64 size = device_.Call(slot::CalcSerializedLibrarySize, Handle());
    std::vector<u8> bytes(size + GuardBytes, Garbage);
    if (device_.Call(slot::SerializeLibrary, Handle(), bytes.data()) != S_OK) return {};
    if (std::count(bytes.end() - GuardBytes, bytes.end(), Garbage) != GuardBytes)
        throw std::runtime_error("The library is longer than the driver has said.");
    bytes.resize(size);
    return bytes;
}

}  // namespace sim

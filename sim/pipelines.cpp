#include "sim/pipelines.h"

namespace sim {

void LendShaderCache(const Device& device) {
    constexpr u32 ShaderCacheOption = 10;
    const ddi::ShaderCacheCallbacks& callbacks = device.GetRuntime().shaderCacheCallbacks;
    if (Failed(device.Call(slot::SetDeviceOptionData, ShaderCacheOption, &callbacks, sizeof callbacks)))
        throw std::runtime_error("The device does not take the shader cache.");
}

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
               slot::CreateShaderSlot create, ShaderHash128 hash)
    : device_(device), code_(std::move(body)) {
    code_.insert(code_.begin(), {0x00050051, static_cast<u32>(code_.size()) + 2});
    Create(signature, create, hash);
}

Shader::Shader(const Device& device, const RootSignature& signature, Tokens tokens)
    : device_(device), code_(tokens.stream.begin(), tokens.stream.end()) {
    Create(signature, slot::CreateComputeShader, {});
}

void Shader::Create(const RootSignature& signature, slot::CreateShaderSlot create, ShaderHash128 hash) {
    const ddi::CreateShaderArguments arguments{{.rootSignature = signature.Handle(), .code = code_.data()},
                                               hash};
    device_.Call(create, &arguments, Handle());
}

Shader::~Shader() {
    device_.Call(slot::DestroyShader, Handle());
}

}  // namespace sim

#include "sim/pipelines.h"

namespace sim {

using BRIVO::HandleRecord;

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body, u32 createSlot,
               ShaderHash128 hash)
    : device_(device), code_(std::move(body)) {
    code_.insert(code_.begin(), {0x00050051, static_cast<u32>(code_.size()) + 2});
    const ddi::CreateShaderArguments arguments{{.rootSignature = signature.Handle(), .code = code_.data()},
                                               hash};
    device.core.Entry<void(HandleRecord*, const void*, HandleRecord*)>(createSlot)(device.Handle(),
                                                                                   &arguments, Handle());
}

Shader::~Shader() {
    device_.core.Entry<void(HandleRecord*, HandleRecord*)>(25)(device_.Handle(), Handle());
}

}  // namespace sim

#include "entry/device/shaders.h"

namespace BRIVO {

void CreateComputeShader_v3(Device& device, const u32* code, const HandleRecord* rootSignature,
                            HandleRecord* handle, u32 flags) {
    CreateShader_v3<ddi::ShaderKind::Compute>(device, code, rootSignature, handle, nullptr, flags);
}

void CreateGeometryShaderWithStreamOutput(Device& device,
                                          const ddi::CreateStreamOutputShaderArguments* arguments,
                                          HandleRecord* handle) {
    Require(arguments);
    CreateThroughRecord<GraphicsShader>(handle, device, *arguments, arguments->shader.creationFlags);
}

void CreateGeometryShaderWithStreamOutput_v2(Device& device,
                                             const ddi::OlderCreateStreamOutputShaderArguments* arguments,
                                             HandleRecord* handle) {
    const ddi::OlderCreateShaderArguments& shader = Require(arguments)->shader;
    const ddi::CreateStreamOutputShaderArguments newer{
        {{shader.rootSignature, shader.code, shader.signatures}, {}}, arguments->declaration};
    CreateThroughRecord<GraphicsShader>(handle, device, newer, shader.creationFlags);
}

void CreateGeometryShaderWithStreamOutput_v3(Device& device,
                                             const ddi::OldestCreateStreamOutputShaderArguments* arguments,
                                             HandleRecord* handle, const void* signatures, u32 flags) {
    Require(arguments);
    const ddi::OlderCreateStreamOutputShaderArguments newer{
        {arguments->rootSignature, arguments->code, signatures, flags}, arguments->declaration};
    CreateGeometryShaderWithStreamOutput_v2(device, &newer, handle);
}

void DestroyShader(Device&, HandleRecord* handle) {
    const auto* shader = ObjectIfCreated<const Shader>(Require(handle));
    if (shader != nullptr && shader->kind == ddi::ShaderKind::Compute) {
        DestroyThroughRecord<ComputeShader>(handle);
    } else {
        DestroyThroughRecord<GraphicsShader>(handle);
    }
}

std::size_t OwnPrivateShaderSize(Device&, const ddi::OlderCreateShaderArguments* arguments) {
    return arguments != nullptr && arguments->code != nullptr ? sizeof(HandleRecord) : 0;
}

std::size_t PrivateShaderSize(Device& device, VideoSlot video,
                              const ddi::OlderCreateShaderArguments* arguments) {
    return OwnPrivateShaderSize(device, arguments) + video.Ask<std::size_t>(arguments);
}

std::size_t CalcPrivateShaderSize_v3(Device&, const u32* code) {
    return code != nullptr ? sizeof(HandleRecord) : 0;
}

std::size_t OwnStreamOutputShaderSize(Device&, const void* arguments) {
    return arguments != nullptr ? sizeof(HandleRecord) : 0;
}

std::size_t PrivateStreamOutputShaderSize(Device& device, VideoSlot video, const void* arguments) {
    return OwnStreamOutputShaderSize(device, arguments) + video.Ask<std::size_t>(arguments);
}

}  // namespace BRIVO

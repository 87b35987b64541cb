#pragma once

#include "core/video_forwarding.h"
#include "pipeline/shader.h"

namespace BRIVO {

template <ddi::ShaderKind Kind>
void CreateShader(Device& device, const ddi::CreateShaderArguments* arguments, HandleRecord* handle) {
    Require(arguments);
    if constexpr (Kind == ddi::ShaderKind::Compute) {
        CreateThroughRecord<ComputeShader>(handle, device, *arguments);
    } else {
        CreateThroughRecord<GraphicsShader>(handle, device, Kind, *arguments);
    }
}

// The form without a hash.
template <ddi::ShaderKind Kind>
void CreateShader_v2(Device& device, const ddi::OlderCreateShaderArguments* arguments, HandleRecord* handle) {
    const ddi::CreateShaderArguments newer{*Require(arguments), {}};
    CreateShader<Kind>(device, &newer, handle);
}

// The oldest form, with separate arguments in place of a record.
template <ddi::ShaderKind Kind>
void CreateShader_v3(Device& device, const u32* code, const HandleRecord* rootSignature, HandleRecord* handle,
                     const void* signatures, u32 flags) {
    const ddi::OlderCreateShaderArguments newer{
        .rootSignature = rootSignature, .code = code, .signatures = signatures, .creationFlags = flags};
    CreateShader_v2<Kind>(device, &newer, handle);
}

// The oldest form for compute shaders, which has no signatures.
void CreateComputeShader_v3(Device& device, const u32* code, const HandleRecord* rootSignature,
                            HandleRecord* handle, u32 flags);

void CreateGeometryShaderWithStreamOutput(Device& device,
                                          const ddi::CreateStreamOutputShaderArguments* arguments,
                                          HandleRecord* handle);
void CreateGeometryShaderWithStreamOutput_v2(Device& device,
                                             const ddi::OlderCreateStreamOutputShaderArguments* arguments,
                                             HandleRecord* handle);
void CreateGeometryShaderWithStreamOutput_v3(Device& device,
                                             const ddi::OldestCreateStreamOutputShaderArguments* arguments,
                                             HandleRecord* handle, const void* signatures, u32 flags);

void DestroyShader(Device& device, HandleRecord* handle);

// Returns 0 without code: then no object is created.
std::size_t OwnPrivateShaderSize(Device& device, const ddi::OlderCreateShaderArguments* arguments);
std::size_t PrivateShaderSize(Device& device, VideoSlot video,
                              const ddi::OlderCreateShaderArguments* arguments);
std::size_t CalcPrivateShaderSize_v3(Device& device, const u32* code);
// Shaders with a stream-output declaration need no code.
std::size_t OwnStreamOutputShaderSize(Device& device, const void* arguments);
std::size_t PrivateStreamOutputShaderSize(Device& device, VideoSlot video, const void* arguments);

}  // namespace BRIVO

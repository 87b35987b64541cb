#include "entry/device/pipeline_states.h"

#include "pipeline/compute_pipeline_state.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

namespace {

template <class Object>
const Object* ObjectOrNull(const HandleRecord* handle) {
    return handle != nullptr ? static_cast<const Object*>(handle->object) : nullptr;
}

}  // namespace

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle) {
    const auto* shader = ObjectOrNull<Shader>(Require(description)->computeShader);
    if (shader == nullptr) throw Exception(E_NOTIMPL);
    if (shader->kind != ddi::ShaderKind::Compute) throw Exception(E_INVALIDARG);
    CreateThroughRecord<ComputePipelineState>(handle, device, *static_cast<const ComputeShader*>(shader),
                                              ObjectOrNull<RootSignature>(description->rootSignature),
                                              runtimeHandle);
}

void CreateUnnamedPipelineState(Device& device, const ddi::PipelineStateDescription* description,
                                HandleRecord* handle) {
    CreatePipelineState(device, description, handle, 0);
}

void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments) {
    CreatePipelineState(device, &Require(arguments)->description, arguments->pipelineState, 0);
}

void DestroyPipelineState(Device&, HandleRecord* handle) {
    DestroyThroughRecord<ComputePipelineState>(handle);
}

}  // namespace BRIVO

#include "entry/device/pipeline_states.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/compute_pipeline_state.h"
#include "pipeline/graphics_pipeline_state.h"
#include "resources/extension_request.h"

namespace BRIVO {

using ddi::PipelineStateDescription;
using ddi::ShaderKind;

namespace {

// The handle of an object whose creation has failed is refused.
template <class Object>
const Object* ObjectOrNull(const HandleRecord* handle) {
    return handle != nullptr ? &ObjectFromHandle<const Object>(handle) : nullptr;
}

template <class Object = GraphicsShader>
const Object* ShaderOrNull(const HandleRecord* handle, ShaderKind kind) {
    const Shader* shader = ObjectOrNull<Shader>(handle);
    if (shader != nullptr && shader->kind != kind) throw Exception(E_INVALIDARG);
    return static_cast<const Object*>(shader);
}

// A quick build is worth it where the runtime takes background work and the compiler knows the difference.
u32 FirstBuildMode(const Device& device) {
    constexpr u32 FirstFamilyWithoutQuickBuilds = 3081;
    const bool hasQuickBuilds = device.adapter.block.platform.productFamily < FirstFamilyWithoutQuickBuilds;
    return hasQuickBuilds && device.tasks.TakesWork() ? BuildMode::Quick : BuildMode::Final;
}

// The control panel and the anti-aliasing pass change resources in the same way.
void ChooseSamples(const Device& device, ddi::SampleDescription wanted, PipelineCreateArgs& arguments) {
    const u32 forced = device.adapter.controlPanel.forcedSampleCount;
    const bool isReplaced = wanted.count > 1 && device.passes.replacesMultisampling;
    arguments.isSingleSampled = forced == 1 || isReplaced;
    arguments.samples = wanted;
    if (isReplaced || (forced == 1 && device.version.Interface() != ddi::Interface2)) {
        arguments.samples = {1, 0};
    } else if (forced == 1 || (wanted.count > 1 && std::has_single_bit(forced) && forced <= 16)) {
        arguments.samples.count = forced;
    }
}

PipelineCreateArgs ArgumentsOf(const Device& device, const PipelineStateDescription& description,
                               u64 runtimeHandle) {
    if (description.targetCount > ddi::MostRenderTargets) throw Exception(E_INVALIDARG);
    const ddi::ViewInstancing& views = description.viewInstancing;
    if (views.count != 0) Require(views.locations);
    PipelineCreateArgs arguments{
        .vertexShader = ShaderOrNull(description.vertexShader, ShaderKind::Vertex),
        .hullShader = ShaderOrNull(description.hullShader, ShaderKind::Hull),
        .domainShader = ShaderOrNull(description.domainShader, ShaderKind::Domain),
        .geometryShader = ShaderOrNull(description.geometryShader, ShaderKind::Geometry),
        .pixelShader = ShaderOrNull(description.pixelShader, ShaderKind::Pixel),
        .amplificationShader = ShaderOrNull(description.amplificationShader, ShaderKind::Amplification),
        .meshShader = ShaderOrNull(description.meshShader, ShaderKind::Mesh),
        .signature = ObjectOrNull<RootSignature>(description.rootSignature),
        .elementLayout = ObjectOrNull<ElementLayout>(description.elementLayout),
        .rasterizer = ObjectOrNull<RasterizerState>(description.rasterizerState),
        .blend = ObjectOrNull<BlendState>(description.blendState),
        .depthStencil = ObjectOrNull<DepthStencilState>(description.depthStencilState),
        .stripCutValue = description.stripCutValue,
        .topologyType = description.topologyType,
        .targetCount = description.targetCount,
        .targetFormats = std::to_array(description.targetFormats),
        .depthStencilFormat = description.depthStencilFormat,
        .sampleMask = description.sampleMask,
        .views = {views.locations, views.locations + views.count},
        .viewFlags = views.flags,
        .runtimeHandle = runtimeHandle,
    };
    ChooseSamples(device, description.samples, arguments);
    return arguments;
}

void CreateGraphicsPipelineState(Device& device, const PipelineStateDescription& description,
                                 HandleRecord* handle, u64 runtimeHandle) {
    const std::optional<ExtensionRequest> request = TakeExtensionRequestForPipeline();
    PipelineCreateArgs arguments = ArgumentsOf(device, description, runtimeHandle);
    arguments.hasExtensionRequest = request.has_value();
    const bool isFinal = arguments.HasMeshStages() || arguments.hasExtensionRequest;
    CreateThroughRecord<GraphicsPipelineState>(
        handle, device, std::move(arguments),
        BuildRequest{isFinal ? BuildMode::Final : FirstBuildMode(device)});
}

}  // namespace

void CreatePipelineState(Device& device, const PipelineStateDescription* given, HandleRecord* handle,
                         u64 runtimeHandle) {
    *Require(handle) = {};
    const PipelineStateDescription& description = *Require(given);
    const auto* shader = ShaderOrNull<ComputeShader>(description.computeShader, ShaderKind::Compute);
    if (shader == nullptr) return CreateGraphicsPipelineState(device, description, handle, runtimeHandle);
    CreateThroughRecord<ComputePipelineState>(handle, device, *shader,
                                              ObjectOrNull<RootSignature>(description.rootSignature),
                                              runtimeHandle, BuildRequest{FirstBuildMode(device)});
}

void CreateUnnamedPipelineState(Device& device, const void* description, HandleRecord* handle) {
    CreateOlderPipelineState<ddi::PipelineStateBytesWithoutViews>(device, description, handle, 0);
}

void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments) {
    Require(arguments);
    CreateOlderPipelineState<ddi::PipelineStateBytesWithoutLibrary>(device, &arguments->description,
                                                                    arguments->pipelineState, 0);
}

void DestroyPipelineState(Device&, HandleRecord* handle) {
    DestroyThroughRecord<PipelineState>(handle);
}

}  // namespace BRIVO

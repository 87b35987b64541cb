#include "entry/device/pipeline_states.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/compute_pipeline_state.h"
#include "pipeline/graphics_pipeline_state.h"
#include "pipeline/injected_stages.h"
#include "pipeline/pipeline_blob.h"
#include "pipeline/pipeline_library.h"
#include "resources/extension_request.h"

namespace BRIVO {

using ddi::PipelineStateDescription;
using ddi::ShaderKind;

namespace {

template <class Object = GraphicsShader>
inline const Object* ShaderIfNamed(const HandleRecord* handle, ShaderKind kind) {
    const auto* shader = ObjectIfNamed<const Shader>(handle);
    if (shader != nullptr && shader->kind != kind) throw Exception(E_INVALIDARG);
    return static_cast<const Object*>(shader);
}

// A quick first build is worthwhile if the runtime accepts background work and the compiler has quick builds.
u32 FirstBuildMode(const Device& device) {
    constexpr u32 FirstFamilyWithoutQuickBuilds = 3081;
    const bool hasQuickBuilds = device.adapter.block.platform.productFamily < FirstFamilyWithoutQuickBuilds;
    return hasQuickBuilds && device.tasks.TakesWork() ? BuildMode::Quick : BuildMode::Final;
}

struct ChosenSamples {
    ddi::SampleDescription samples;
    bool isSingleSampled;
};

// Returns the samples to use: the control panel and the anti-aliasing pass can override the requested ones,
// as they do for resources.
[[gnu::always_inline]] inline ChosenSamples ChooseSamples(const Device& device,
                                                          ddi::SampleDescription wanted) {
    const u32 forced = device.adapter.controlPanel.forcedSampleCount;
    const bool isReplaced = wanted.count > 1 && device.passes.replacesMultisampling;
    ChosenSamples chosen{wanted, forced == 1 || isReplaced};
    if (isReplaced || (forced == 1 && device.version.Interface() != ddi::Interface2)) {
        chosen.samples = {1, 0};
    } else if (forced == 1 || (wanted.count > 1 && std::has_single_bit(forced) && forced <= 16)) {
        chosen.samples.count = forced;
    }
    return chosen;
}

PipelineCreateArgs ArgumentsOf(const Device& device, const PipelineStateDescription& description,
                               u64 runtimeHandle) {
    if (description.targetCount > ddi::MaxRenderTargets) throw Exception(E_INVALIDARG);
    const ddi::ViewInstancing& views = description.viewInstancing;
    const ChosenSamples chosen = ChooseSamples(device, description.samples);
    PipelineCreateArgs arguments;
    arguments.topologyType = description.topologyType;
    arguments.targetCount = description.targetCount;
    arguments.samples = chosen.samples;
    arguments.sampleMask = description.sampleMask;
    arguments.stripCutValue = description.stripCutValue;
    arguments.depthStencilFormat = description.depthStencilFormat;
    arguments.targetFormats = std::to_array(description.targetFormats);
    arguments.vertexShader = ShaderIfNamed(description.vertexShader, ShaderKind::Vertex);
    arguments.hullShader = ShaderIfNamed(description.hullShader, ShaderKind::Hull);
    arguments.domainShader = ShaderIfNamed(description.domainShader, ShaderKind::Domain);
    arguments.geometryShader = ShaderIfNamed(description.geometryShader, ShaderKind::Geometry);
    arguments.pixelShader = ShaderIfNamed(description.pixelShader, ShaderKind::Pixel);
    arguments.amplificationShader = ShaderIfNamed(description.amplificationShader, ShaderKind::Amplification);
    arguments.meshShader = ShaderIfNamed(description.meshShader, ShaderKind::Mesh);
    arguments.signature = ObjectIfNamed<const RootSignature>(description.rootSignature);
    arguments.elementLayout = ObjectIfNamed<const ElementLayout>(description.elementLayout);
    arguments.rasterizer = ObjectIfNamed<const RasterizerState>(description.rasterizerState);
    arguments.blend = ObjectIfNamed<const BlendState>(description.blendState);
    arguments.depthStencil = ObjectIfNamed<const DepthStencilState>(description.depthStencilState);
    if (views.count != 0) arguments.views.assign(Require(views.locations), views.locations + views.count);
    arguments.viewFlags = views.flags;
    arguments.runtimeHandle = runtimeHandle;
    arguments.isSingleSampled = chosen.isSingleSampled;
    return arguments;
}

void CreateGraphicsPipelineState(Device& device, const PipelineStateDescription& description,
                                 HandleRecord* handle, u64 runtimeHandle) {
    const std::optional<ExtensionRequest> request = TakeExtensionRequestForPipeline();
    PipelineCreateArgs arguments = ArgumentsOf(device, description, runtimeHandle);
    if (!request) {
        const u32 mode = arguments.HasMeshStages() ? BuildMode::Final : FirstBuildMode(device);
        CreateThroughRecord<GraphicsPipelineState>(handle, device, std::move(arguments), BuildRequest{mode});
        return;
    }
    arguments.hasExtensionRequest = true;
    InjectedStages injected(device.adapter.compiler, arguments.signature, *request);
    CreateThroughRecord<GraphicsPipelineState>(handle, device, std::move(arguments),
                                               BuildRequest{.injected = &injected});
}

void CreateComputePipelineState(Device& device, const PipelineStateDescription& description,
                                HandleRecord* handle, u64 runtimeHandle, const BuildRequest& request) {
    const auto* shader = ShaderIfNamed<ComputeShader>(description.computeShader, ShaderKind::Compute);
    CreateThroughRecord<ComputePipelineState>(handle, device, *shader,
                                              ObjectIfNamed<const RootSignature>(description.rootSignature),
                                              runtimeHandle, request);
}

void CompilePipelineState(Device& device, const PipelineStateDescription& description, HandleRecord* handle,
                          u64 runtimeHandle) {
    if (description.computeShader == nullptr)
        return CreateGraphicsPipelineState(device, description, handle, runtimeHandle);
    CreateComputePipelineState(device, description, handle, runtimeHandle, {FirstBuildMode(device)});
}

// A blob cannot hold mesh stages, and does not include what a pending extension request asks for.
bool CanComeFromBlob(const PipelineStateDescription& description) {
    if (description.computeShader != nullptr) return !IsRequestPendingForComputePipeline();
    return description.meshShader == nullptr && description.amplificationShader == nullptr &&
           !IsRequestPendingForGraphicsPipeline();
}

// Returns false if the control panel or the anti-aliasing pass now chooses other samples than when the
// pipeline state was stored.
bool IsSampledAsStored(const Device& device, const PipelineStateDescription& description,
                       const StoredPipeline& stored) {
    const ChosenSamples now = ChooseSamples(device, description.samples);
    const StoredGraphics* graphics = stored.Graphics();
    if (graphics == nullptr) return !now.isSingleSampled;
    return graphics->isSingleSampled == now.isSingleSampled &&
           graphics->values.samples.count == now.samples.count;
}

}  // namespace

void CreateStoredPipelineState(Device& device, const PipelineStateDescription& description,
                               std::span<const u8> blob, HandleRecord* handle, u64 runtimeHandle) {
    if (!CanComeFromBlob(description))
        return CompilePipelineState(device, description, handle, runtimeHandle);
    const StoredPipeline stored = ReadPipelineBlob(blob);
    if ((stored.Compute() != nullptr) != (description.computeShader != nullptr))
        throw Exception(E_INVALIDARG);
    if (!IsSampledAsStored(device, description, stored))
        return CompilePipelineState(device, description, handle, runtimeHandle);

    const BuildRequest request{.mode = stored.buildMode, .stored = &stored};
    if (stored.Compute() != nullptr)
        return CreateComputePipelineState(device, description, handle, runtimeHandle, request);
    PipelineCreateArgs arguments = ArgumentsOf(device, description, runtimeHandle);
    stored.Graphics()->PutValuesInto(arguments);
    CreateThroughRecord<GraphicsPipelineState>(handle, device, std::move(arguments), request);
}

void CreatePipelineState(Device& device, const PipelineStateDescription* given, HandleRecord* handle,
                         u64 runtimeHandle) {
    *Require(handle) = {};
    const PipelineStateDescription& description = *Require(given);
    const ddi::LibraryReference& entry = description.library;
    if (entry.library == nullptr) return CompilePipelineState(device, description, handle, runtimeHandle);

    auto& library = ObjectFromHandle<PipelineLibrary>(entry.library);
    if (const std::span<const u8> blob = library.BlobOf(entry.index); !blob.empty())
        return CreateStoredPipelineState(device, description, blob, handle, runtimeHandle);
    CompilePipelineState(device, description, handle, runtimeHandle);
    const HRESULT result = Guard([&] { library.Add(entry.index, handle); });
    if (Failed(result)) DestroyThroughRecord<PipelineState>(handle);
    ThrowIfFailed(result);
}

void CreatePipelineState_v4(Device& device, const void* description, HandleRecord* handle) {
    CreatePipelineState_v3(device, description, handle, 0);
}

void CreatePipelineState_v5(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments) {
    Require(arguments);
    CreateFromShortDescription<ddi::PipelineStateBytesWithoutLibrary>(device, &arguments->description,
                                                                      arguments->pipelineState, 0);
}

}  // namespace BRIVO

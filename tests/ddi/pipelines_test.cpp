#include "tests/ddi/places.h"

#include "ddi/fixed_states.h"
#include "ddi/pipeline_state.h"
#include "ddi/root_signature.h"
#include "ddi/shaders.h"
#include "ddi/state_objects.h"

// Records for shaders, fixed-function states, root signatures, and the objects that are made from them.

namespace ddi {
namespace {

constexpr Place PipelinesDocumented[] = {
    {SIZE(TargetBlendDescription), 40},  // D3D12DDI_RENDER_TARGET_BLEND_DESC
    {AT(TargetBlendDescription, blendEnable), 0},
    {AT(TargetBlendDescription, logicOpEnable), 4},
    {AT(TargetBlendDescription, source), 8},
    {AT(TargetBlendDescription, destination), 12},
    {AT(TargetBlendDescription, operation), 16},
    {AT(TargetBlendDescription, sourceAlpha), 20},
    {AT(TargetBlendDescription, destinationAlpha), 24},
    {AT(TargetBlendDescription, alphaOperation), 28},
    {AT(TargetBlendDescription, logicOperation), 32},
    {AT(TargetBlendDescription, writeMask), 36},
    {SIZE(BlendDescription), 344},  // D3D12DDI_BLEND_DESC_0010
    {AT(BlendDescription, alphaToCoverage), 0},
    {AT(BlendDescription, independentBlend), 4},
    {AT(BlendDescription, targets), 8},
    {AT(BlendDescription, library), 328},
    {SIZE(RasterizerDescription), 64},  // D3D12DDI_RASTERIZER_DESC_0010
    {AT(RasterizerDescription, fillMode), 0},
    {AT(RasterizerDescription, cullMode), 4},
    {AT(RasterizerDescription, frontCounterClockwise), 8},
    {AT(RasterizerDescription, depthBias), 12},
    {AT(RasterizerDescription, depthBiasClamp), 16},
    {AT(RasterizerDescription, slopeScaledDepthBias), 20},
    {AT(RasterizerDescription, depthClip), 24},
    {AT(RasterizerDescription, scissor), 28},
    {AT(RasterizerDescription, multisample), 32},
    {AT(RasterizerDescription, antialiasedLines), 36},
    {AT(RasterizerDescription, forcedSampleCount), 40},
    {AT(RasterizerDescription, conservative), 44},
    {AT(RasterizerDescription, library), 48},
    {SIZE(StencilFaceDescription), 16},  // D3D12DDI_DEPTH_STENCILOP_DESC
    {AT(StencilFaceDescription, failOperation), 0},
    {AT(StencilFaceDescription, depthFailOperation), 4},
    {AT(StencilFaceDescription, passOperation), 8},
    {AT(StencilFaceDescription, function), 12},
    {SIZE(DepthStencilDescription), 88},  // D3D12DDI_DEPTH_STENCIL_DESC_0025
    {AT(DepthStencilDescription, depthEnable), 0},
    {AT(DepthStencilDescription, depthWriteMask), 4},
    {AT(DepthStencilDescription, depthFunction), 8},
    {AT(DepthStencilDescription, stencilEnable), 12},
    {AT(DepthStencilDescription, frontFaceEnable), 16},
    {AT(DepthStencilDescription, backFaceEnable), 20},
    {AT(DepthStencilDescription, stencilReadMask), 24},
    {AT(DepthStencilDescription, stencilWriteMask), 25},
    {AT(DepthStencilDescription, front), 28},
    {AT(DepthStencilDescription, back), 44},
    {AT(DepthStencilDescription, library), 64},
    {AT(DepthStencilDescription, depthBoundsTest), 80},
    {SIZE(InputElement), 24},  // D3D12DDIARG_INPUT_ELEMENT_DESC
    {AT(InputElement, slot), 0},
    {AT(InputElement, offset), 4},
    {AT(InputElement, format), 8},
    {AT(InputElement, classification), 12},
    {AT(InputElement, stepRate), 16},
    {AT(InputElement, inputRegister), 20},
    {SIZE(CreateElementLayoutArguments), 32},  // D3D12DDIARG_CREATEELEMENTLAYOUT_0010
    {AT(CreateElementLayoutArguments, elements), 0},
    {AT(CreateElementLayoutArguments, count), 8},
    {AT(CreateElementLayoutArguments, library), 16},
    {SIZE(LibraryReference), 16},  // D3D12DDI_LIBRARY_REFERENCE_0010
    {AT(LibraryReference, library), 0},
    {AT(LibraryReference, index), 8},
    {SIZE(OlderCreateShaderArguments), 48},  // D3D12DDIARG_CREATE_SHADER_0010
    {AT(OlderCreateShaderArguments, rootSignature), 0},
    {AT(OlderCreateShaderArguments, code), 8},
    {AT(OlderCreateShaderArguments, signatures), 16},
    {AT(OlderCreateShaderArguments, creationFlags), 24},
    {AT(OlderCreateShaderArguments, library), 32},
    {SIZE(CreateShaderArguments), 64},  // D3D12DDIARG_CREATE_SHADER_0026
    {AT(CreateShaderArguments, hash), 48},
    {SIZE(StreamOutputEntry), 16},  // D3D12DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY
    {AT(StreamOutputEntry, stream), 0},
    {AT(StreamOutputEntry, slot), 4},
    {AT(StreamOutputEntry, outputRegister), 8},
    {AT(StreamOutputEntry, components), 12},
    {SIZE(DescriptorRange), 24},  // D3D12DDI_DESCRIPTOR_RANGE_0013
    {AT(DescriptorRange, type), 0},
    {AT(DescriptorRange, count), 4},
    {AT(DescriptorRange, firstRegister), 8},
    {AT(DescriptorRange, registerSpace), 12},
    {AT(DescriptorRange, flags), 16},
    {AT(DescriptorRange, tableOffset), 20},
    {SIZE(DescriptorRangeV1), 20},  // D3D12DDI_DESCRIPTOR_RANGE_0001
    {AT(DescriptorRangeV1, type), 0},
    {AT(DescriptorRangeV1, count), 4},
    {AT(DescriptorRangeV1, firstRegister), 8},
    {AT(DescriptorRangeV1, registerSpace), 12},
    {AT(DescriptorRangeV1, tableOffset), 16},
    {SIZE(RootParameter), 32},  // D3D12DDI_ROOT_PARAMETER_0013
    {AT(RootParameter, type), 0},
    {AT(RootParameter, table.rangeCount), 8},
    {AT(RootParameter, table.ranges), 16},
    {AT(RootParameter, use.shaderRegister), 8},
    {AT(RootParameter, use.registerSpace), 12},
    {AT(RootParameter, use.extra), 16},
    {AT(RootParameter, visibility), 24},
    {SIZE(StaticSampler), 52},  // D3D12DDI_STATIC_SAMPLER
    {AT(StaticSampler, filter), 0},
    {AT(StaticSampler, addressU), 4},
    {AT(StaticSampler, addressV), 8},
    {AT(StaticSampler, addressW), 12},
    {AT(StaticSampler, mipLodBias), 16},
    {AT(StaticSampler, maxAnisotropy), 20},
    {AT(StaticSampler, comparisonFunction), 24},
    {AT(StaticSampler, borderColor), 28},
    {AT(StaticSampler, minLod), 32},
    {AT(StaticSampler, maxLod), 36},
    {AT(StaticSampler, shaderRegister), 40},
    {AT(StaticSampler, registerSpace), 44},
    {AT(StaticSampler, visibility), 48},
    {SIZE(RootSignatureDescription), 40},  // D3D12DDI_ROOT_SIGNATURE_0013
    {AT(RootSignatureDescription, parameterCount), 0},
    {AT(RootSignatureDescription, parameters), 8},
    {AT(RootSignatureDescription, samplerCount), 16},
    {AT(RootSignatureDescription, samplers), 24},
    {AT(RootSignatureDescription, flags), 32},
    {SIZE(SampleDescription), 8},  // DXGI_SAMPLE_DESC
    {AT(SampleDescription, count), 0},
    {AT(SampleDescription, quality), 4},
    {SIZE(ViewInstancing::Location), 8},  // D3D12DDI_VIEW_INSTANCE_LOCATION
    {AT(ViewInstancing::Location, viewport), 0},
    {AT(ViewInstancing::Location, arrayIndex), 4},
    {SIZE(ViewInstancing), 24},  // D3D12DDI_VIEW_INSTANCING_DESC
    {AT(ViewInstancing, count), 0},
    {AT(ViewInstancing, locations), 8},
    {AT(ViewInstancing, flags), 16},
    {SIZE(PipelineStateDescription), 216},  // D3D12DDIARG_CREATE_PIPELINE_STATE_0075
    {AT(PipelineStateDescription, computeShader), 0},
    {AT(PipelineStateDescription, vertexShader), 8},
    {AT(PipelineStateDescription, pixelShader), 16},
    {AT(PipelineStateDescription, domainShader), 24},
    {AT(PipelineStateDescription, hullShader), 32},
    {AT(PipelineStateDescription, geometryShader), 40},
    {AT(PipelineStateDescription, rootSignature), 48},
    {AT(PipelineStateDescription, blendState), 56},
    {AT(PipelineStateDescription, sampleMask), 64},
    {AT(PipelineStateDescription, rasterizerState), 72},
    {AT(PipelineStateDescription, depthStencilState), 80},
    {AT(PipelineStateDescription, elementLayout), 88},
    {AT(PipelineStateDescription, stripCutValue), 96},
    {AT(PipelineStateDescription, topologyType), 100},
    {AT(PipelineStateDescription, targetCount), 104},
    {AT(PipelineStateDescription, targetFormats), 108},
    {AT(PipelineStateDescription, depthStencilFormat), 140},
    {AT(PipelineStateDescription, samples), 144},
    {AT(PipelineStateDescription, nodeMask), 152},
    {AT(PipelineStateDescription, library), 160},
    {AT(PipelineStateDescription, viewInstancing), 176},
    {AT(PipelineStateDescription, meshShader), 200},
    {AT(PipelineStateDescription, amplificationShader), 208},
    {SIZE(StateSubobject), 16},  // D3D12DDI_STATE_SUBOBJECT_0054
    {AT(StateSubobject, type), 0},
    {AT(StateSubobject, description), 8},
    {SIZE(StateObjectDescription), 16},  // D3D12DDIARG_CREATE_STATE_OBJECT_0054
    {AT(StateObjectDescription, type), 0},
    {AT(StateObjectDescription, subobjectCount), 4},
    {AT(StateObjectDescription, subobjects), 8},
    {SIZE(AddToStateObjectArguments), 24},  // D3D12DDIARG_ADD_TO_STATE_OBJECT_0072
    {AT(AddToStateObjectArguments, addition), 0},
    {AT(AddToStateObjectArguments, grownFrom), 16},
    {SIZE(ExportDescription), 24},  // D3D12DDI_EXPORT_DESC_0054
    {AT(ExportDescription, name), 0},
    {AT(ExportDescription, rename), 8},
    {AT(ExportDescription, flags), 16},
    {SIZE(ShaderLibraryDescription), 24},  // D3D12DDI_DXIL_LIBRARY_DESC_0054
    {AT(ShaderLibraryDescription, code), 0},
    {AT(ShaderLibraryDescription, exports.count), 8},
    {AT(ShaderLibraryDescription, exports.exports), 16},
    {SIZE(ExistingCollectionDescription), 24},  // D3D12DDI_EXISTING_COLLECTION_DESC_0054
    {AT(ExistingCollectionDescription, collection), 0},
    {AT(ExistingCollectionDescription, exports.count), 8},
    {AT(ExistingCollectionDescription, exports.exports), 16},
    {SIZE(RayTracingShaderConfiguration), 8},  // D3D12DDI_RAYTRACING_SHADER_CONFIG_0054
    {AT(RayTracingShaderConfiguration, payloadBytes), 0},
    {AT(RayTracingShaderConfiguration, attributeBytes), 4},
    {SIZE(RayTracingPipelineConfiguration), 8},  // D3D12DDI_RAYTRACING_PIPELINE_CONFIG_0075
    {AT(RayTracingPipelineConfiguration, maxRecursionDepth), 0},
    {AT(RayTracingPipelineConfiguration, flags), 4},
    {SIZE(HitGroupDescription), 48},  // D3D12DDI_HIT_GROUP_DESC_0054
    {AT(HitGroupDescription, name), 0},
    {AT(HitGroupDescription, type), 8},
    {AT(HitGroupDescription, anyHit), 16},
    {AT(HitGroupDescription, closestHit), 24},
    {AT(HitGroupDescription, intersection), 32},
    {AT(HitGroupDescription, flags), 40},
    {SIZE(ShaderExportSummaryDescription::Export), 40},  // D3D12DDI_FUNCTION_SUMMARY_NODE_0054
    {AT(ShaderExportSummaryDescription::Export, names), 0},
    {AT(ShaderExportSummaryDescription::Export, subobjectCount), 16},
    {AT(ShaderExportSummaryDescription::Export, subobjects), 24},
    {AT(ShaderExportSummaryDescription::Export, flags), 32},
    {SIZE(ShaderExportSummaryDescription), 24},  // D3D12DDI_FUNCTION_SUMMARY_0054
    {AT(ShaderExportSummaryDescription, count), 0},
    {AT(ShaderExportSummaryDescription, exports), 8},
    {AT(ShaderExportSummaryDescription, flags), 16},
    // The sizes of older forms, which lack the last fields.
    {LENGTH(OldestBlendBytes), 328},                // D3D12DDI_BLEND_DESC
    {LENGTH(OldestRasterizerBytes), 48},            // D3D12DDI_RASTERIZER_DESC
    {LENGTH(OldestDepthStencilBytes), 60},          // D3D12DDI_DEPTH_STENCIL_DESC
    {LENGTH(OlderDepthStencilBytes), 80},           // D3D12DDI_DEPTH_STENCIL_DESC_0010
    {LENGTH(PipelineStateBytesWithoutViews), 176},  // D3D12DDIARG_CREATE_PIPELINE_STATE_0010
    {LENGTH(PipelineStateBytesWithoutMesh), 200},   // D3D12DDIARG_CREATE_PIPELINE_STATE_0033
};

// The platform does not document these. Their offsets follow from older forms, from neighboring records and
// from what works.
constexpr Place PipelinesUndocumented[] = {
    // D3D12DDIARG_CREATE_GEOMETRY_SHADER_WITH_STREAM_OUTPUT_0026
    {SIZE(CreateStreamOutputShaderArguments), 96},
    {AT(CreateStreamOutputShaderArguments, shader), 0},
    {AT(CreateStreamOutputShaderArguments, declaration.entries), 64},
    {AT(CreateStreamOutputShaderArguments, declaration.entryCount), 72},
    {AT(CreateStreamOutputShaderArguments, declaration.strides), 80},
    {AT(CreateStreamOutputShaderArguments, declaration.strideCount), 88},
    {AT(CreateStreamOutputShaderArguments, declaration.rasterizedStream), 92},
    // D3D12DDIARG_CREATE_GEOMETRY_SHADER_WITH_STREAM_OUTPUT_0010
    {SIZE(OlderCreateStreamOutputShaderArguments), 80},
    {AT(OlderCreateStreamOutputShaderArguments, shader), 0},
    {AT(OlderCreateStreamOutputShaderArguments, declaration.entries), 48},
    {AT(OlderCreateStreamOutputShaderArguments, declaration.rasterizedStream), 76},
    // D3D12DDIARG_CREATE_GEOMETRY_SHADER_WITH_STREAM_OUTPUT
    {SIZE(OldestCreateStreamOutputShaderArguments), 48},
    {AT(OldestCreateStreamOutputShaderArguments, code), 0},
    {AT(OldestCreateStreamOutputShaderArguments, rootSignature), 8},
    {AT(OldestCreateStreamOutputShaderArguments, declaration.entries), 16},
    {AT(OldestCreateStreamOutputShaderArguments, declaration.rasterizedStream), 44},
    {SIZE(CreateRootSignatureArguments), 40},  // D3D12DDIARG_CREATE_ROOT_SIGNATURE_0013
    {AT(CreateRootSignatureArguments, version), 0},
    {AT(CreateRootSignatureArguments, description), 8},
    {AT(CreateRootSignatureArguments, nodeMask), 16},
    {AT(CreateRootSignatureArguments, library), 24},
    {SIZE(OlderCreateRootSignatureArguments), 16},  // D3D12DDIARG_CREATE_ROOT_SIGNATURE_0001
    {AT(OlderCreateRootSignatureArguments, description), 0},
    {AT(OlderCreateRootSignatureArguments, nodeMask), 8},
    // D3D12DDIARG_CREATE_PIPELINE_STATE_0001 ends where the library of newer ones begins.
    {AT(OlderCreatePipelineStateArguments, description.library), 168},
    {AT(OlderCreatePipelineStateArguments, pipelineState), 0},
    {AT(OlderCreatePipelineStateArguments, description.computeShader), 8},
    {AT(OlderCreatePipelineStateArguments, description.nodeMask), 160},
    {SIZE(CreatePipelineLibraryArguments), 16},  // D3D12DDIARG_CREATE_PIPELINE_LIBRARY_0010
    {AT(CreatePipelineLibraryArguments, size), 0},
    {AT(CreatePipelineLibraryArguments, serialized), 8},
};

TEST(RecordPlacesTest, OfPipelinesMatchThePlatform) {
    ExpectPlaces(PipelinesDocumented);
    ExpectPlaces(PipelinesUndocumented);
}

}  // namespace
}  // namespace ddi

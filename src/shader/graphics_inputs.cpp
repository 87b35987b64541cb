#include "shader/graphics_inputs.h"

#include <algorithm>

#include "base/bytes.h"
#include "shader/blend_analysis.h"

namespace BRIVO {

using siblings::CompileFlag;
using siblings::GraphicsCompileInputs;
using BlendClasses = std::array<u32, ddi::MaxRenderTargets>;

namespace {

constexpr StageSource NoShader;

const StageSource& OrNone(const StageSource* shader) {
    return shader != nullptr ? *shader : NoShader;
}

template <class T, class Get>
siblings::PerStage<T> OfEachStage(const GraphicsCompileArgs& source, Get get) {
    return {get(OrNone(source.vertex)), get(OrNone(source.hull)), get(OrNone(source.domain)),
            get(OrNone(source.geometry)), get(OrNone(source.pixel))};
}

void DescribeShaders(const GraphicsCompileArgs& source, GraphicsCompileInputs& inputs) {
    inputs.shaders = OfEachStage<u64>(source, [](const StageSource& shader) { return shader.moduleShader; });
    inputs.amplificationShader = OrNone(source.amplification).moduleShader;
    inputs.meshShader = OrNone(source.mesh).moduleShader;
    inputs.shaderHashes =
        OfEachStage<ShaderHash128>(source, [](const StageSource& shader) { return shader.shaderHash; });
    inputs.amplificationShaderHash = OrNone(source.amplification).shaderHash;
    inputs.meshShaderHash = OrNone(source.mesh).shaderHash;
    inputs.signature = source.signature;
}

void DescribeVariant(const VariantValues& variant, GraphicsCompileInputs& inputs) {
    const auto arraysOf = [&](ddi::ShaderKind kind) -> siblings::StageArrays {
        const std::vector<TrackedRootValue>& values = variant.Of(kind);
        return {.options = {values.empty() ? nullptr : values.data(), static_cast<u32>(values.size())}};
    };
    using enum ddi::ShaderKind;
    inputs.arrays = {arraysOf(Vertex), arraysOf(Hull), arraysOf(Domain), arraysOf(Geometry), arraysOf(Pixel)};
}

bool IsPlainTarget(const ddi::TargetBlendDescription& target) {
    return target.blendEnable == 0 && target.logicOpEnable == 0 && target.writeMask == ddi::ColorChannel::All;
}

u32 BlendFlags(const ddi::BlendDescription& blend) {
    u32 flags = 0;
    if ((blend.alphaToCoverage & 1) != 0) flags |= CompileFlag::AlphaToCoverage;
    if (!UsesSecondSource(blend.targets[0])) flags |= CompileFlag::HasOneSource;
    if (!IsPlainTarget(blend.targets[0])) return flags;
#pragma GCC unroll 7
    for (u32 i = 1; i < ddi::MaxRenderTargets; ++i) {
        if (IsPlainTarget(blend.targets[i])) flags |= CompileFlag::FirstPlainTarget << i;
    }
    return flags;
}

u32 OtherFlags(const GraphicsCompileInputs& inputs, const CompileSettings& settings) {
    const u32 stencil = inputs.depthStencil.stencilEnable;
    const u32 allSamples = inputs.sampleCount < 32 ? (1u << inputs.sampleCount) - 1 : ~0u;
    u32 flags = CompileFlag::Always;
    if (settings.hasConservativeCullRule && inputs.rasterizer.cullMode == ddi::CullMode::Back &&
        inputs.rasterizer.conservative == 1) {
        flags |= CompileFlag::CullsConservatively;
    }
    if ((stencil & 1) != 0) flags |= CompileFlag::TestsStencil;
    if ((inputs.sampleMask & allSamples) == allSamples) flags |= CompileFlag::CoversAllSamples;
    if (stencil != 0 && inputs.targetCount == 0 && inputs.sampleCount == 1 &&
        inputs.blend.alphaToCoverage == 0)
        flags |= CompileFlag::OnlyStencil;
    return flags;
}

// Returns whether `RemoveNoOpBlending` has changed the state.
bool DescribeBlending(const GraphicsCompileArgs& source, GraphicsCompileInputs& inputs,
                      BlendClasses& classes) {
    static constexpr ddi::BlendDescription NoBlendState{};
    const RenderTargets targets{source.targetFormats, source.targetCount};
    const auto describe = [&](const ddi::BlendDescription& blend) {
        std::memcpy(&inputs.blend, &blend, sizeof blend);
        base::Store<std::array<u8, ddi::MaxRenderTargets>>(inputs.outputChannels, 0,
                                                           ComputeOutputChannelMasks(blend, targets));
        inputs.flags = BlendFlags(blend);
    };
    const ddi::BlendDescription& given = source.blend != nullptr ? *source.blend : NoBlendState;
    if (std::ranges::none_of(given.targets, &ddi::TargetBlendDescription::blendEnable)) {
        describe(given);
        classes = {};
        return false;
    }
    ddi::BlendDescription blend = given;
    const bool isReplaced = RemoveNoOpBlending(blend, targets);
    describe(blend);
    classes = ComputeBlendClasses(blend, targets);
    return isReplaced;
}

// Fills what the records of both kinds of pipeline share, except for the blend classes: they have another
// place in each.
bool DescribeCommon(const GraphicsCompileArgs& source, const CompileSettings& settings,
                    GraphicsCompileInputs& inputs, BlendClasses& classes) {
    DescribeShaders(source, inputs);
    if (source.variant != nullptr) DescribeVariant(*source.variant, inputs);
    if (source.rasterizer != nullptr) inputs.rasterizer = *source.rasterizer;
    if (source.depthStencil != nullptr) inputs.depthStencil = *source.depthStencil;
    inputs.topologyType = source.topologyType;
    inputs.targetCount = source.targetCount;
    base::Store<decltype(source.targetFormats)>(&inputs, offsetof(GraphicsCompileInputs, targetFormats),
                                                source.targetFormats);
    inputs.viewInstancing = source.viewInstancing;
    inputs.sampleCount = source.samples.count;
    inputs.sampleQuality = source.samples.quality;
    inputs.sampleMask = source.sampleMask;

    const bool isBlendReplaced = DescribeBlending(source, inputs, classes);
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) inputs.words2034[i] = GraphicsCompileInputs::Word2034;
    inputs.word2098 = GraphicsCompileInputs::Word2098;
    inputs.scale = settings.scale;
    inputs.flags |= OtherFlags(inputs, settings);
    inputs.instrumentationContext = settings.instrumentationContext;
    inputs.isInstrumented = settings.isInstrumented;
    return isBlendReplaced;
}

}  // namespace

bool PrepareGraphicsCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                                 GraphicsCompileInputs& inputs) {
    BlendClasses classes;
    const bool isBlendReplaced = DescribeCommon(source, settings, inputs, classes);
    base::Store<BlendClasses>(&inputs, offsetof(GraphicsCompileInputs, blendClasses), classes);
    inputs.vertexHashes.bytecodeHash = OrNone(source.vertex).bytecodeHash;
    inputs.hullHashes.bytecodeHash = OrNone(source.hull).bytecodeHash;
    inputs.domainHashes.bytecodeHash = OrNone(source.domain).bytecodeHash;
    inputs.geometryHashes.bytecodeHash = OrNone(source.geometry).bytecodeHash;
    inputs.pixelHashes.bytecodeHash = OrNone(source.pixel).bytecodeHash;
    inputs.pixelSimdWidth = OrNone(source.pixel).simdWidth;
    if (OrNone(source.geometry).streamOutput != nullptr) inputs.flags |= CompileFlag::StreamsOut;
    return isBlendReplaced;
}

void SetCompileMode(GraphicsCompileInputs& inputs, u32 compileMode) {
    inputs.compileMode = static_cast<u8>(compileMode);
    inputs.flags = (inputs.flags & ~CompileFlag::Mode) | inputs.compileMode * CompileFlag::FirstModeBit;
}

bool PrepareLinkedCompileInput(const GraphicsCompileArgs& source, const CompileSettings& settings,
                               siblings::LinkedCompileInput& input) {
    BlendClasses classes;
    const bool isBlendReplaced = DescribeCommon(source, settings, input.common, classes);
    base::Store<BlendClasses>(&input, offsetof(siblings::LinkedCompileInput, blendClasses), classes);
    input.releaseMask = source.injectedStages;
    input.forcedSampleCount = input.common.rasterizer.forcedSampleCount;
    input.sampleCount = source.samples.count;
    input.targetlessSampleCount = source.targetCount == 0 ? source.samples.count : 0;
    if (const ddi::DepthStencilDescription* stencil = source.depthStencil;
        stencil != nullptr && stencil->stencilEnable != 0) {
        input.stencilFaces[0] = stencil->front;
        input.stencilFaces[1] = stencil->back;
        input.stencilReadMask = stencil->stencilReadMask;
        input.stencilWriteMask = stencil->stencilWriteMask;
    }
    return isBlendReplaced;
}

siblings::PipelineDescription DescribePipeline(const siblings::LinkedCompileInput& input) {
    const GraphicsCompileInputs& common = input.common;
    siblings::PipelineDescription description{.rasterizer = common.rasterizer,
                                              .blend = common.blend,
                                              .depthStencil = common.depthStencil,
                                              .topologyType = common.topologyType,
                                              .targetCount = common.targetCount,
                                              .viewInstancing = common.viewInstancing,
                                              .sampleMask = common.sampleMask};
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) {
        description.targetFormats[i] = common.targetFormats[i];
        description.outputChannels[i] = common.outputChannels[i];
    }
    return description;
}

}  // namespace BRIVO

#include "pipeline/graphics_pipeline_state.h"

#include "core/adapter.h"
#include "core/device.h"
#include "gpu/compute_state.h"
#include "gpu/surface_formats.h"
#include "pipeline/fixed_functions.h"
#include "pipeline/fixed_states.h"
#include "pipeline/injected_stages.h"
#include "pipeline/root_signature.h"
#include "pipeline/shader.h"
#include "pipeline/stored_pipeline.h"
#include "pipeline/stream_output.h"
#include "shader/device_compilers.h"

namespace BRIVO {

using namespace siblings;

namespace {

constexpr ddi::ShaderKind KindOf(Stage stage) {
    using enum ddi::ShaderKind;
    constexpr ddi::ShaderKind Kinds[] = {Vertex, Hull, Domain, Geometry, Pixel};
    return Kinds[static_cast<u32>(stage)];
}

constexpr GraphicsKernel FirstKernelOf(Stage stage) {
    using enum GraphicsKernel;
    constexpr GraphicsKernel Kernels[] = {Vertex, Hull, Domain0, Geometry, Pixel0};
    return Kernels[static_cast<u32>(stage)];
}

const StageSource* SourceOf(const GraphicsShader* shader) {
    return shader != nullptr ? &shader->source : nullptr;
}

template <class State>
const State::Description* DescriptionOf(const State* state) {
    return state != nullptr ? &state->description : nullptr;
}

GraphicsCompileArgs SourceOf(const PipelineCreateArgs& arguments, const BuildRequest& request) {
    const RootSignature* signature = arguments.signature;
    GraphicsCompileArgs source{
        .vertex = SourceOf(arguments.vertexShader),
        .hull = SourceOf(arguments.hullShader),
        .domain = SourceOf(arguments.domainShader),
        .geometry = SourceOf(arguments.geometryShader),
        .pixel = SourceOf(arguments.pixelShader),
        .amplification = SourceOf(arguments.amplificationShader),
        .mesh = SourceOf(arguments.meshShader),
        .rasterizer = DescriptionOf(arguments.rasterizer),
        .blend = DescriptionOf(arguments.blend),
        .depthStencil = DescriptionOf(arguments.depthStencil),
        .topologyType = arguments.topologyType,
        .targetCount = arguments.targetCount,
        .targetFormats = arguments.targetFormats,
        .viewInstancing = {static_cast<u32>(arguments.views.size()), arguments.views.data(),
                           arguments.viewFlags},
        .samples = arguments.samples,
        .sampleMask = arguments.sampleMask,
        .signature = signature != nullptr ? &signature->Layout() : nullptr,
        .signatureHash = signature != nullptr ? signature->DescriptionHash() : 0,
        .runtimePipeline = arguments.runtimeHandle,
        .compileMode = request.mode,
        .variant = request.variant,
        .stored = request.stored != nullptr ? &request.stored->Graphics()->programs : nullptr,
        .injectedStages = 0,
    };
    if (request.injected != nullptr) request.injected->ApplyInjectedStages(source);
    return source;
}

// Copies a command out of a compiled program.
template <class Command, class Record>
void Take(Command& command, const Record& program, std::size_t offset) {
    command = base::Load<Command>(&program, offset);
}

CmdVertexFetchPacking PackComponents(const CompiledVsProgram& program) {
    std::array<u8, MaxVertexElements> used{};
    u8* next = used.data();
    for (u32 first = 0; first < used.size(); first += sizeof(u64)) {  // eight masks at once, as most are 0
        for (u64 masks = base::Load<u64>(program.componentMasks, first); masks != 0; masks >>= 8) {
            if (const u8 mask = static_cast<u8>(masks); mask != 0) *next++ = mask;
        }
    }
    CmdVertexFetchPacking command;
    std::ranges::copy(EncodeVfComponentPacking(used), &command.dwords[command.Components[0].dword]);
    return command;
}

// The thread count in a stage's command covers the whole GPU, but that of the pixel stage only one part of
// it. If the number of parts is unknown, there is scratch memory for all threads that the GPU can run.
u64 ScratchBytesOf(const HardwareSwitches& switches, Stage stage, u32 threads, u32 bytesOfThread) {
    if (stage != Stage::Pixel) return u64{threads} * bytesOfThread;
    const u32 parts = switches.pixelScratchMultiplier;
    return parts != 0 ? u64{threads} * parts * bytesOfThread : ScratchBytesFor(switches, bytesOfThread);
}

bool StepsByInstance(const InstancingCommands& elements) {
    return std::ranges::any_of(std::span(elements.commands, elements.count), [](const auto& element) {
        return element.Get(CmdVertexFetchInstancing::IsPerInstance) != 0;
    });
}

bool StartsKernel(const CmdPixelShader& command, u32 kernel) {
    return PixelKernelWidth(command, kernel) != 0;
}
bool StartsKernel(const CmdDomainShader& command, u32 kernel) {
    return kernel == 0 || command.Get(CmdDomainShader::DispatchMode) == CmdDomainShader::BothKernels;
}
bool StartsKernel(const auto&, u32) {
    return true;
}

}  // namespace

u32 PixelKernelWidth(const CmdPixelShader& command, u32 kernel) {
    const bool runs8 = command.Get(CmdPixelShader::Runs8Wide) != 0;
    const bool runs16 = command.Get(CmdPixelShader::Runs16Wide) != 0;
    const bool runs32 = command.Get(CmdPixelShader::Runs32Wide) != 0;
    if (!runs8 && !(runs16 && runs32)) return kernel != 0 ? 0 : runs16 ? 16 : runs32 ? 32 : 0;
    const u32 widths[] = {runs8 ? 8u : 0, runs32 ? 32u : 0, runs16 ? 16u : 0};
    return widths[kernel];
}

GraphicsPipelineState::GraphicsPipelineState(Device& ofDevice, PipelineCreateArgs given,
                                             const BuildRequest& request)
    : PipelineState(ofDevice, GraphicsMode, request),
      arguments(std::move(given)),
      programs(device.compilers->graphics.CompileGraphicsShaders(SourceOf(arguments, request))) {
    for (u32 i = 0; i < workBuffers_.size(); ++i) {
        if (programs.workBytes[i] != 0) workBuffers_[i] = device.workBuffers.TakeOwned(programs.workBytes[i]);
    }
    AddVertexStage();
    AddTessellationStages();
    AddGeometryStage();
    AddPixelStage();
    blocks.stageData = ProgramUrbAllocation(device.switches.urbTable, EntrySizesOf(programs));
    AddFixedFunctions(request);
    stepsByInstance = StepsByInstance(blocks.instancing);
    if (programs.mesh != nullptr) usesViewInstancing |= programs.mesh->Compiled().head.usesViewIndex != 0;
    isPlain = stages == (StageBit(Stage::Vertex) | StageBit(Stage::Pixel)) && stagesWithConstants == 0 &&
              !needsDummyPixelConstant && !usesViewInstancing;
    if (device.adapter.instrumentation.IsAttached()) ReportKernels();

    if (programs.compileMode != BuildMode::Final) {
        ExpectTwin(programs.compileMode);
    } else if (request.variant == nullptr && !arguments.hasExtensionRequest && TracksRootValues(device)) {
        AllowVariants(TrackRootValues());
    }
}

GraphicsPipelineState::~GraphicsPipelineState() {
    DetachAsyncBuildRecord();
}

std::unique_ptr<PipelineState> GraphicsPipelineState::Rebuild(const BuildRequest& request) const {
    return std::make_unique<GraphicsPipelineState>(device, arguments, request);
}

// Puts a program into GPU memory, and its addresses into the stage's command and constants.
template <class Record, class ShaderCommand>
void GraphicsPipelineState::PlaceStage(Stage stage, const SharedProgram<Record>& shared,
                                       ShaderCommand& command) {
    const Record& program = shared.Compiled();
    auto& [constants, places] = ofStage_[static_cast<u32>(stage)];
    std::span<const u8> kernels[std::size(ShaderCommand::Kernels)];
    for (u32 i = 0; i < std::size(kernels); ++i) kernels[i] = BytesOf(program.kernels[i]);
    device.programs.Put(kernels, places.code, &shared.code);
    u64 address = places.code.gpuAddress;
    for (u32 i = 0; i < std::size(kernels); ++i) {
        if (kernels[i].empty()) continue;
        command.Set(ShaderCommand::Kernels[i],
                    std::exchange(address, address + ProgramMemory::RoomFor(kernels[i])));
        if (StartsKernel(command, i)) kernels_ |= 1u << (static_cast<u32>(FirstKernelOf(stage)) + i);
    }
    if (program.tail.data.count != 0)
        device.programData.Put(BytesOf(program.tail.data), places.data, &shared.data);

    const u32 threads = command.Get(ShaderCommand::Threads) + 1;
    if (const u64 size = ScratchBytesOf(device.switches, stage, threads, program.head.scratchBytes)) {
        const u64 scratch = device.scratch.Find(KindOf(stage), command.Get(ShaderCommand::ScratchCode), size);
        command.Set(ShaderCommand::Scratch, static_cast<u32>(scratch));
        if constexpr (requires { ShaderCommand::ScratchHigh; }) command.Set(ShaderCommand::ScratchHigh, 0);
    }

    const RootSignature* signature = arguments.signature;
    const DriverValues values{places.data.gpuAddress,
                              workBuffers_[0] != nullptr ? workBuffers_[0]->gpuAddress : 0,
                              signature != nullptr ? signature->FirstStaticSampler() : 0};
    DescribeStageConstants(stage, program.tail, values, signature != nullptr ? signature->ArgumentBytes() : 0,
                           constants);
    stages |= StageBit(stage);
    if (!constants.IsEmpty()) stagesWithConstants |= StageBit(stage);
}

void GraphicsPipelineState::AddVertexStage() {
    if (programs.vertex == nullptr) return;
    const CompiledVsProgram& program = programs.vertex->Compiled();
    Take(blocks.vertexShader, program, offsetof(CompiledVsProgram, vertexShader));
    Take(blocks.systemValues, program, offsetof(CompiledVsProgram, generatedValues));
    blocks.packing = PackComponents(program);
    PlaceStage(Stage::Vertex, *programs.vertex, blocks.vertexShader);
    usesViewInstancing = program.head.usesViewIndex != 0;
}

void GraphicsPipelineState::AddTessellationStages() {
    if (programs.hull != nullptr) {
        Take(blocks.hullShader, programs.hull->Compiled(), offsetof(CompiledHsProgram, hullShader));
        Take(blocks.tessellator, programs.hull->Compiled(), offsetof(CompiledHsProgram, tessellator));
        PlaceStage(Stage::Hull, *programs.hull, blocks.hullShader);
    }
    if (programs.domain != nullptr) {
        Take(blocks.domainShader, programs.domain->Compiled(), offsetof(CompiledDsProgram, domainShader));
        PlaceStage(Stage::Domain, *programs.domain, blocks.domainShader);
    }
    blocks.domainShader.Put(CmdDomainShader::IsCacheOff, device.switches.domainShaderCacheOff);
}

void GraphicsPipelineState::AddGeometryStage() {
    constexpr u32 LargeEntry = 8;
    u32 entrySize = 0;
    if (programs.geometry != nullptr) {
        entrySize = programs.geometry->Compiled().entrySize;
        Take(blocks.geometryShader, programs.geometry->Compiled(),
             offsetof(CompiledGsProgram, geometryShader));
        PlaceStage(Stage::Geometry, *programs.geometry, blocks.geometryShader);
    }
    blocks.flushesBeforeGeometryShader = device.switches.flushBeforeGeometryShader && entrySize < LargeEntry;
    if (const GraphicsShader* shader = arguments.geometryShader;
        shader != nullptr && shader->source.streamOutput != nullptr)
        EncodeStreamOutput(*shader->source.streamOutput, programs, blocks);
}

void GraphicsPipelineState::AddPixelStage() {
    if (programs.pixel == nullptr) return;
    const CompiledPsProgram& program = programs.pixel->Compiled();
    Take(blocks.pixelShader, program, offsetof(CompiledPsProgram, pixelShader));
    Take(blocks.pixelShaderExtra, program, offsetof(CompiledPsProgram, pixelExtra));
    Take(blocks.pixelWindow, program, offsetof(CompiledPsProgram, pixelSetup));
    Take(blocks.attributeSetup, program, offsetof(CompiledPsProgram, setupBackend));
    PlaceStage(Stage::Pixel, *programs.pixel, blocks.pixelShader);
    hasTrackedPixelShader = arguments.pixelShader != nullptr && arguments.pixelShader->isTracked;

    // Some GPUs cannot start a pixel thread that gets neither attributes nor constants.
    const CmdPixelShaderExtra& extra = blocks.pixelShaderExtra;
    needsDummyPixelConstant =
        device.switches.dummyPixelConstantRead && extra.Get(CmdPixelShaderExtra::ReadsAttributes) == 0;
    blocks.pixelShader.Put(CmdPixelShader::ReadsPushConstants,
                           needsDummyPixelConstant && extra.Get(CmdPixelShaderExtra::IsOn) != 0);
}

void GraphicsPipelineState::AddFixedFunctions(const BuildRequest& request) {
    if (request.stored != nullptr) {
        const StoredGraphics& stored = *request.stored->Graphics();
        static_cast<FixedFunctionBlocks&>(blocks) = stored.blocks;
        hasCenteredSamples = !std::ranges::equal(blocks.samplePattern.dwords, CmdSamplePattern().dwords);
        blendsAdditively = stored.blendsAdditively;
        return;
    }
    EncodeVertexFetch(arguments, programs, blocks);
    hasCenteredSamples = EncodeRasterization(arguments, programs, blocks);
    EncodePipelineBlendState(arguments, programs, blocks);
    EncodeDepthStencil(arguments, programs, blocks);
    blendsAdditively = BlendsAdditively(arguments, programs);
}

void GraphicsPipelineState::ReportKernels() const {
    using Kind = VtrakKernelReport::Kind;
    using enum GraphicsKernel;
    const auto report = [this](GraphicsKernel kernel, u32 kind, u32 width, const auto& stage, u32 index = 0) {
        if (Runs(kernel))
            ReportKernel(kind, width, KernelIdentifier(kernel), BytesOf(stage->Compiled().kernels[index]));
    };
    report(Vertex, Kind::Vertex, 8, programs.vertex);
    report(Geometry, Kind::Geometry, 8, programs.geometry);
    report(Hull, Kind::Hull, 8, programs.hull);
    report(Domain0, Kind::Domain, 8, programs.domain);
    report(Domain1, Kind::Domain, 4, programs.domain, 1);
    for (const auto& [kernel, index] :
         {std::pair(Pixel0, 0u), {Pixel2, 2u}, {Pixel1, 1u}})  // the narrowest first
        report(kernel, Kind::Pixel, PixelKernelWidth(blocks.pixelShader, index), programs.pixel, index);
}

TrackedRootTables GraphicsPipelineState::TrackRootValues() const {
    TrackedRootTables tables;
    ForEachStageProgram(programs, [&](Stage stage, const auto& program) {
        if (program == nullptr) return;
        tables[static_cast<u32>(KindOf(stage))] =
            BuildShaderDerivativeInfo(device, KindOf(stage), program->Compiled().head, arguments.signature);
    });
    return tables;
}

}  // namespace BRIVO

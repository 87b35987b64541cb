#include "shader/graphics_compiler.h"

#include <cmath>

#include "shader/graphics_inputs.h"
#include "shader/linked_key.h"
#include "shader/stage_keys.h"

namespace BRIVO {

using namespace siblings;

namespace {

// The linkage that the compiler gets for stages that have no program yet.
constexpr u8 NoVertexLinkage[sizeof(CompiledVsProgram) - offsetof(CompiledVsProgram, isLinked)]{};
constexpr GeometryLinkage NoLinkage{};
constexpr PixelLinkage NoPixelLinkage{};

template <class Record>
Program<Record> CompileStage(const ShaderCompiler& compiler, const GraphicsCompileInputs* inputs) {
    using E = ShaderCompilerEntryTable;
    if constexpr (std::is_same_v<Record, CompiledVsProgram>)
        return Compile<&E::CompileVsStage>(compiler, inputs);
    if constexpr (std::is_same_v<Record, CompiledHsProgram>)
        return Compile<&E::CompileHsStage>(compiler, inputs);
    if constexpr (std::is_same_v<Record, CompiledDsProgram>)
        return Compile<&E::CompileDsStage>(compiler, inputs);
    if constexpr (std::is_same_v<Record, CompiledGsProgram>)
        return Compile<&E::CompileGsStage>(compiler, inputs);
    if constexpr (std::is_same_v<Record, CompiledPsProgram>)
        return Compile<&E::CompilePsStage>(compiler, inputs);
    if constexpr (std::is_same_v<Record, CompiledPreGsLinkProgram>) {
        Program<Record> link;  // needs no release: the module allocates nothing for it
        compiler.CallCompilerEntry<&E::CompilePreGsLinkStage>(inputs, &link.record);
        return link;
    }
}

// `HashHsProgramState` takes only the whole part of the scale, but the program depends on all of it.
u64 HullKey(const GraphicsCompileInputs& inputs) {
    const f32 scale = inputs.scale;
    return inputs.hullHashes.stageStateKey ^ std::bit_cast<u32>(scale - std::trunc(scale));
}

UrbEntrySizes EntrySizes(u32 vertex, u32 hull, u32 domain, u32 geometry) {
    const auto inWholeUnits = [](u32 halves) { return (halves + 1) / 2; };
    return {std::max(1u, inWholeUnits(vertex)), inWholeUnits(hull), inWholeUnits(domain), geometry};
}

// Writes each stage's share of the return buffer (URB) into its record. Pipelines that are compiled as a
// whole are cached with these shares.
void ProgramUrbPartition(UrbTable table, PipelineStageDescs& stages) {
    const auto shares =
        ProgramUrbAllocation(table, EntrySizes(stages.vertex.entrySize, stages.hull.entrySize,
                                               stages.domain.entrySize, stages.geometry.entrySize));
    const auto packet = [&](Stage stage) {
        return std::bit_cast<UrbPacket>(shares[static_cast<u32>(stage)]);
    };
    stages.vertex.urb = packet(Stage::Vertex);
    stages.hull.urb = packet(Stage::Hull);
    stages.domain.urb = packet(Stage::Domain);
    stages.geometry.urb = packet(Stage::Geometry);
}

// One stage of a pipeline that was compiled as a whole.
template <class Record>
StageProgram<Record> StageOf(const Program<PipelineStageDescs>& pipeline, const Record& stage) {
    if (!HasKernel(stage)) return nullptr;
    return std::make_shared<SharedProgram<Record>>(Program<Record>{stage, pipeline.memory});
}

}  // namespace

// Goes through the stages from the last to the first: the inputs of a program shape the outputs of the one
// before it, and are part of that one's key.
class GraphicsCompiler::StageWalk {
  public:
    enum class Missing { Stop, Compile };

    StageWalk(GraphicsCompiler& owner, const GraphicsCompileArgs& source, GraphicsCompileInputs& inputs,
              Missing missing)
        : owner_(owner), source_(source), inputs_(inputs), missing_(missing) {}

    // Returns false if it has stopped at a missing program.
    bool Fill(GraphicsProgramState& programs) {
        ForgetLinkage();
        const bool hasGeometry = source_.geometry != nullptr && source_.geometry->HasCode();
        StageProgram<CompiledPreGsLinkProgram> link;
        if (source_.pixel != nullptr && hasGeometry) {
            HashPreGsLinkKey(inputs_);
            if (!Get(link, *source_.geometry, inputs_.preGsLinkKey)) return false;
            inputs_.preGsLink = &link->Compiled();
        }
        if (source_.pixel != nullptr) {
            HashPsProgramState(inputs_);
            if (!Get(programs.pixel, *source_.pixel, inputs_.pixelHashes.stageStateKey)) return false;
            inputs_.pixelLinkage = &programs.pixel->Compiled().linkage;
        }
        if (hasGeometry) {
            HashGsProgramState(inputs_);
            if (!Get(programs.geometry, *source_.geometry, inputs_.geometryHashes.stageStateKey))
                return false;
            inputs_.geometryLinkage = &programs.geometry->Compiled().linkage;
        }
        if (source_.domain != nullptr) {
            HashDsProgramState(inputs_);
            if (!Get(programs.domain, *source_.domain, inputs_.domainHashes.stageStateKey)) return false;
            inputs_.domainLinkage = &programs.domain->Compiled().linkage;
        }
        if (source_.hull != nullptr) {
            HashHsProgramState(inputs_);
            if (!Get(programs.hull, *source_.hull, HullKey(inputs_))) return false;
            inputs_.hullLinkage = &programs.hull->Compiled().linkage;
        }
        if (source_.vertex == nullptr) return true;
        HashVsProgramState(inputs_);
        return Get(programs.vertex, *source_.vertex, inputs_.vertexHashes.stageStateKey);
    }

  private:
    void ForgetLinkage() {
        inputs_.vertexLinkage = source_.vertex != nullptr ? NoVertexLinkage : nullptr;
        inputs_.hullLinkage = source_.hull != nullptr ? &NoLinkage.stage : nullptr;
        inputs_.domainLinkage = source_.domain != nullptr ? &NoLinkage.stage : nullptr;
        inputs_.geometryLinkage = source_.geometry != nullptr ? &NoLinkage : nullptr;
        inputs_.pixelLinkage = source_.pixel != nullptr ? &NoPixelLinkage : nullptr;
        inputs_.preGsLink = nullptr;
    }

    template <class Record>
    bool Get(StageProgram<Record>& program, const StageSource& shader, u64 stageKey) {
        const auto compile = [this] { return CompileStage<Record>(owner_.compiler_, &inputs_); };
        if (source_.injectedStages != 0) {
            program = std::make_shared<SharedProgram<Record>>(compile());
            return true;
        }
        CompiledShaderMap<Record>& map = owner_.shaders_.Of<Record>();
        const ProgramKey key{stageKey, shader.creationHash};
        const SharedProgram<Record>* found =
            missing_ == Missing::Compile
                ? &map.StoreCompiledShader(owner_.cache_, source_.runtimePipeline, key, compile)
                : map.LookupCompiledShader(owner_.cache_, source_.runtimePipeline, key);
        program = StageProgram<Record>(std::shared_ptr<void>(), found);  // the map outlives its users
        return found != nullptr;
    }

    GraphicsCompiler& owner_;
    const GraphicsCompileArgs& source_;
    GraphicsCompileInputs& inputs_;
    const Missing missing_;
};

GraphicsProgramState GraphicsCompiler::CompileGraphicsShaders(const GraphicsCompileArgs& source) {
    if (source.mesh != nullptr || source.amplification != nullptr) return CompileLinked(source);
    if (source.stored != nullptr && source.compileMode == 0) return *source.stored;
    return CompileStageByStage(source);
}

GraphicsProgramState GraphicsCompiler::CompileStageByStage(const GraphicsCompileArgs& source) {
    GraphicsCompileInputs inputs{};
    GraphicsProgramState programs;
    programs.hasReplacedBlend = PrepareGraphicsCompileInput(source, settings_, inputs);
    if (source.compileMode != 0) {
        if (StageWalk(*this, source, inputs, StageWalk::Missing::Stop).Fill(programs)) return programs;
        if (source.stored != nullptr) {
            programs = *source.stored;
            return programs;
        }
        programs.compileMode = source.compileMode;
        SetCompileMode(inputs, source.compileMode);
    }
    StageWalk(*this, source, inputs, StageWalk::Missing::Compile).Fill(programs);
    return programs;
}

GraphicsProgramState GraphicsCompiler::CompileLinked(const GraphicsCompileArgs& source) const {
    LinkedCompileInput input{};
    const bool isBlendReplaced = PrepareLinkedCompileInput(source, settings_, input);
    const auto compile = [&] {
        const PipelineDescription description = DescribePipeline(input);
        auto stages =
            MakeProgram<&ShaderCompilerEntryTable::ReleaseGraphicsPrograms>(compiler_, [&](auto record) {
                compiler_.CallCompilerEntry<&ShaderCompilerEntryTable::CompileGraphicsPipeline>(
                    &input, record, source.signature, &description);
            });
        ProgramUrbPartition(urbTable_, stages.record);
        return stages;
    };
    const auto pipeline =
        source.injectedStages != 0
            ? compile()
            : cache_.LoadOrMake<PipelineStageDescs>(source.runtimePipeline,
                                                    HashLinkedPipelineKey(source, input, settings_), compile);
    const PipelineStageDescs& stages = pipeline.record;
    GraphicsProgramState programs;
    programs.vertex = StageOf(pipeline, stages.vertex);
    programs.hull = StageOf(pipeline, stages.hull);
    programs.domain = StageOf(pipeline, stages.domain);
    programs.geometry = StageOf(pipeline, stages.geometry);
    programs.pixel = StageOf(pipeline, stages.pixel);
    programs.amplification = StageOf(pipeline, stages.amplification);
    programs.mesh = StageOf(pipeline, stages.mesh);
    programs.hasReplacedBlend = isBlendReplaced;
    return programs;
}

UrbEntrySizes EntrySizesOf(const GraphicsProgramState& programs) {
    const auto sizeOf = [](const auto& stage) -> u32 {
        return stage != nullptr ? stage->Compiled().entrySize : 0;
    };
    return EntrySizes(sizeOf(programs.vertex), sizeOf(programs.hull), sizeOf(programs.domain),
                      sizeOf(programs.geometry));
}

}  // namespace BRIVO

#pragma once

#include "core/program_memory.h"
#include "gpu/pipeline_blocks.h"
#include "pipeline/pipeline_create_args.h"
#include "pipeline/pipeline_state.h"
#include "pipeline/stage_constants.h"
#include "shader/graphics_programs.h"

namespace BRIVO {

// The kernels of a pipeline, as the instrumentation tool numbers them. Those of the domain and pixel stages
// are in the order of the stage's command.
enum class GraphicsKernel : u32 { Vertex, Geometry, Hull, Domain0, Domain1, Pixel0, Pixel1, Pixel2 };

// The SIMD width of a kernel; 0 if the command does not start it.
u32 PixelKernelWidth(const CmdPixelShader& command, u32 kernel);

// The programs of up to five stages and the fixed functions around them. All commands and data for a draw are
// ready to be copied. With a mesh shader it is built in the same way, but nothing draws with it.
class GraphicsPipelineState final : public PipelineState {
  public:
    GraphicsPipelineState(Device& device, PipelineCreateArgs arguments, const BuildRequest& request);
    ~GraphicsPipelineState() override;

    // The blocks that a command list must write when it switches from `previous` to this pipeline state.
    // Takes no lock and allocates nothing.
    BlockSet DiffStateGroups(const GraphicsPipelineState& previous) const {
        return transitions_.Find(previous.serial, [&] { return CompareBlocks(blocks, previous.blocks); });
    }

    bool Has(Stage stage) const { return (stages & StageBit(stage)) != 0; }
    const StageConstants& ConstantsOf(Stage stage) const {
        return ofStage_[static_cast<u32>(stage)].constants;
    }

    bool Runs(GraphicsKernel kernel) const { return base::Bit(kernels_, static_cast<u32>(kernel)); }
    // The instrumentation tool's identifier for the kernel.
    u64 KernelIdentifier(GraphicsKernel kernel) const { return serial * 16 + static_cast<u32>(kernel); }

    // Where a stage's kernels and its data lie. Pipeline states with the same program share them.
    const ProgramPlaces& PlacesOf(Stage stage) const { return ofStage_[static_cast<u32>(stage)].places; }
    const std::array<GpuPool::Owned, 2>& WorkBuffers() const { return workBuffers_; }

    // Sets of `StageBit`s.
    u32 stages = 0;               // those that have a kernel
    u32 stagesWithConstants = 0;  // those whose `ConstantsOf` are not empty
    bool isPlain = false;         // a vertex and a pixel shader that get only root arguments
    bool usesViewInstancing = false;
    bool stepsByInstance = false;          // some vertex elements advance per instance
    bool hasCenteredSamples = false;       // `blocks.samplePattern` is not the standard one
    bool needsDummyPixelConstant = false;  // the GPU cannot start the pixel stage without a constant
    bool hasTrackedPixelShader = false;    // see TrackedPixelShaders
    bool blendsAdditively = false;         // the order of draws does not matter

    // The root parameter through which shaders read the records of indirect draws. Nothing sets it yet.
    std::optional<u32> reservedRootParameter;

    // Declared before `programs`, which are compiled from `arguments`.
    const PipelineCreateArgs arguments;
    const GraphicsProgramState programs;

  private:
    TransitionCache transitions_;

  public:
    PipelineBlocks blocks;

  private:
    std::unique_ptr<PipelineState> Rebuild(const BuildRequest& request) const override;
    template <class Record, class ShaderCommand>
    void PlaceStage(Stage stage, const SharedProgram<Record>& program, ShaderCommand& command);
    void AddVertexStage();
    void AddTessellationStages();
    void AddGeometryStage();
    void AddPixelStage();
    void AddFixedFunctions(const BuildRequest& request);
    void ReportKernels() const;
    TrackedRootTables TrackRootValues() const;

    u32 kernels_ = 0;  // a bit for each `GraphicsKernel`
    struct StageState {
        StageState() {}  // with a defaulted constructor, g++ would clear the whole object first

        StageConstants constants;
        ProgramPlaces places;
    };
    std::array<StageState, std::size(Stages)> ofStage_;
    std::array<GpuPool::Owned, 2> workBuffers_;
};

// Null if there is no pipeline state, or it is not a graphics one.
inline const GraphicsPipelineState* AsGraphics(const PipelineState* pipeline) {
    if (pipeline == nullptr || pipeline->mode.kind != PipelineKind::Graphics) return nullptr;
    return static_cast<const GraphicsPipelineState*>(pipeline);
}

}  // namespace BRIVO

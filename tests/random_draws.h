#pragma once

#include <deque>
#include <functional>
#include <random>

#include "tests/scene.h"

// A random caller of setters, pipeline changes, dispatches and draws, with a plain model of what was last
// set:
//   sim::RandomDraws caller(*app, seed);
//   caller.Begin(list);
//   for (int i = 0; i < 500; ++i) caller.Next()(list);  // with any other work in between
//   caller.Check(Run(list).draws);

namespace sim {

struct DrawModel {
    u32 pipeline = 0;  // of VariedPipelines
    bool hasComputePipeline = false;
    u32 heap = 0;
    SceneArguments arguments{};
    u64 table = 0;  // the handle that was set; `arguments.table` is the value that shaders get for it
    u32 topology = 0;
    std::array<ddi::VertexBufferView, 3> vertexBuffers{};
    ddi::IndexBufferView indexBuffer{};
    std::array<ddi::StreamOutputBufferView, 4> streamOutput{};
    std::vector<ddi::Viewport> viewports;
    std::vector<ddi::Rect> scissors;
    std::vector<u32> targets;  // indices of the scene's targets
    bool hasDepth = false;
    std::array<f32, 4> blendFactor{1, 1, 1, 1};
    u32 stencilReference = 0;
    u32 viewMask = 0;
    std::optional<ddi::SamplePosition> samplePosition;  // of the first of four samples
};

class RandomDraws {
  public:
    using Call = std::function<void(const CommandList&)>;

    RandomDraws(const Application& app, u32 seed);

    // Resets the model, and sets the minimum that draws need on a fresh list.
    void Begin(const CommandList& list);
    // Returns the next call, whose effect the model already includes. It can be made more than once, on lists
    // and on bundles.
    Call Next();
    Call NextDraw();
    // Restores what compute work of the test's own has replaced: heap, root signature and pipeline state.
    void Resume(const CommandList& list) const;
    // Restores what draws of the test's own have replaced: all that Resume restores, root arguments,
    // topology, buffers, viewports, scissor rectangles and targets.
    void ResumeAll(const CommandList& list) const;
    // Whether the model has a graphics pipeline state without view instancing.
    bool HasPlainPipeline() const;
    // Makes Check expect a draw that the test itself records. Requires HasPlainPipeline.
    void ExpectDraw(u32 vertices, u32 instances, u32 startVertex, u32 startInstance);
    // The totals of all draws that were recorded since the last check.
    u64 VertexCount() const;
    u64 PrimitiveCount() const;
    // The number of all dispatches so far that the GPU must run. Each has one group.
    u64 DispatchCount() const { return dispatches_; }
    // Whether the draw is one of this caller's, for tests with several callers on one GPU.
    bool HasRecorded(const Draw& draw) const;
    // Expects the draws that were recorded since the last check, and ignores the driver's own rectangles.
    void Check(const std::vector<Draw>& draws);

    const Scene scene;
    DrawModel model;
    bool isInBundle = false;  // some calls do nothing there
    bool isSkipped = false;   // a predicate keeps draws and dispatches from running

  private:
    struct ExpectedDraw {
        DrawModel model;
        bool isIndexed;
        u32 vertices, instances, startVertex, startInstance;
        i32 baseVertex;
        std::vector<u32> views = {0};
    };
    void Expect(const ExpectedDraw& draw);

    u32 Below(u32 end) { return random_() % end; }
    u64 SomeAddress() { return scene.data.Address() + 256 * Below(64); }
    Call NextPipeline();
    Call NextArgument();
    Call NextBuffer();
    Call NextRectangles();
    Call NextOutput();
    void CheckStages(const Draw& draw, const DrawModel& expected, const std::vector<u32>& views) const;
    void CheckPipelineCommands(const Draw& draw, const DrawModel& expected);
    void CheckOutput(const DrawInputs& inputs, const DrawModel& expected) const;

    std::mt19937 random_;
    const std::vector<GraphicsDescription> descriptions_ = VariedPipelines();
    std::deque<GraphicsPipeline> pipelines_;
    const RootSignature otherSignature_;
    const Shader computeShader_;
    const PipelineState computePipeline_;
    const DescriptorHeap otherHeap_;
    std::vector<ExpectedDraw> expected_;
    u64 dispatches_ = 0;
    std::map<std::pair<u32, u32>, DrawInputs> firstInputs_;  // by pipeline and compile mode
    std::array<u64, 2> heapAddresses_{};
};

}  // namespace sim

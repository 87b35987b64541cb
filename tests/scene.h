#pragma once

#include "ddi/draws.h"
#include "sim/application.h"
#include "sim/gpu/draw_inputs.h"
#include "sim/graphics_pipeline.h"
#include "sim/modules/compiler_control.h"
#include "sim/resource.h"

// All that it takes to draw in a test:
//   const sim::Scene scene(*app);
//   scene.Bind(list);
//   list.Call(slot::DrawInstanced, 3, 1, 0, 0);
//   const sim::DrawInputs& inputs = *Run(list).draws.at(0).inputs;

namespace sim {

// The root arguments of a scene, as its shaders find them.
struct SceneArguments {
    enum Parameter : u32 { Constants, Table, ConstantView };  // the table is declared for pixel shaders only
    std::array<u32, 4> constants;
    u64 table;
    u64 constantView;

    bool operator==(const SceneArguments&) const = default;
};

class Scene {
  public:
    // The size of the first target and the depth buffer. The second target is half as wide and high.
    static constexpr u32 Width = 64, Height = 48;

    explicit Scene(const Application& app);

    // Binds the heap, root signature, pipeline state, first target, depth buffer, viewport, scissor
    // rectangle, and the vertex and index buffers, and selects triangle lists.
    void Bind(const CommandList& list) const;
    void BindTargets(const CommandList& list, std::initializer_list<u32> numbers, bool withDepth) const;

    // A pipeline state that reads one element from vertex buffer 0.
    static GraphicsDescription Description();
    // CPU handles of the views.
    u64 TargetView(u32 number) const;
    u64 DepthView() const { return depthViews.CpuStart(); }
    // The root argument that shaders get for a descriptor table.
    static u32 TableValue(u64 firstDescriptor);

    const Buffer data;  // 64 KiB for vertices, indices and constants; each dword holds its own offset
    const ddi::VertexBufferView vertices;
    const ddi::IndexBufferView indices;
    const RootSignature signature;
    const GraphicsPipeline pipeline;
    const Resource targets[2];
    const Resource depth;  // with a stencil
    const DescriptorHeap views, targetViews, depthViews;
};

// Pipelines for a scene's root signature that differ in as many ways as possible. They read vertex buffers 0
// to 2.
std::vector<GraphicsDescription> VariedPipelines();

// The kernel, root arguments and driver constants that a stage of a draw gets.
KernelMark KernelOf(const Draw& draw, DrawInputs::Stage stage, u32 kernel = 0);
SceneArguments ArgumentsOf(const Draw& draw, DrawInputs::Stage stage = DrawInputs::Vertex);
DriverConstants DriverConstantsOf(const Draw& draw, DrawInputs::Stage stage);
u64 AddressOf(const DrawInputs::SurfaceState& surface);

}  // namespace sim

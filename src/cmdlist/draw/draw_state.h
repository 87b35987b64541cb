#pragma once

#include <memory>
#include <optional>

#include "ddi/draws.h"
#include "gpu/commands/draw_state.h"

// What a command list keeps for its draws: what the application has set, and what the GPU was told of it. An
// array holds something only as far as its count or mask says, so that a reset need not touch it.

namespace BRIVO {

class GraphicsPipelineState;
class Resource;
class RootTableTracker;

struct InputAssembly {
    u32 topology = ddi::PrimitiveTopology::Undefined;
    ddi::IndexBufferView indexBuffer{};
    u32 viewSlots = 0;     // a bit for each of `vertexBuffers`; the others are null
    u32 changedSlots = 0;  // since the GPU was told
    ddi::VertexBufferView vertexBuffers[ddi::MostVertexBufferViews];
};

struct Extent {
    u32 width = 0;
    u32 height = 0;

    explicit operator bool() const { return width != 0; }
    bool operator==(const Extent&) const = default;
};

struct Viewports {
    u32 count = 0;
    Extent clampedTo;  // as the GPU has them; empty when they are as the application gave them
    ddi::Viewport viewports[ddi::MostViewports];
};

struct Scissors {
    u32 count = 0;
    ddi::Rect rectangles[ddi::MostViewports];
};

// Copies of the descriptors: the application may write others in their place at once.
struct RenderTargetSlots {
    static constexpr u32 Most = 8;
    struct Slot {
        std::array<u32, 16> surface;
        u64 auxStateAddress;                  // 0 without a clear color in GPU memory
        u64 surfaceAddress;                   // of the surface state that the GPU has
        const Resource* fastClearedByOthers;  // through views of another format; else null
    };

    u32 count = 0;
    u32 bindingTable = 0;  // of the pixel stage, counted from the surface-state base
    u32 nullTarget = 0;    // the entry of that table which draws without a target use
    bool hasDepthStencil = false;
    bool meetsFastClearsOfOthers = false;  // in one of the slots
    f32 depthClearValue = 0;
    CmdDepthBuffer depth = CmdDepthBuffer::Null();
    CmdStencilBuffer stencil;
    CmdHierDepthBuffer hierarchicalDepth;
    std::array<u32, 16> depthSurface;
    Slot slots[Most];
};

struct StreamOutputTargets {
    u32 enabledSlots = 0;
    u32 changedSlots = (1u << ddi::MostStreamOutputBuffers) - 1;  // the list before may have left its own
    ddi::StreamOutputBufferView views[ddi::MostStreamOutputBuffers];
};

// The views of a draw with view instancing. Other draws have one, whose index is 0.
struct ActiveViews {
    static constexpr u32 Most = 4, IndexBits = 2;
    u32 count = 1;
    u32 indices = 0;  // the first one in the lowest bits

    void Add(u32 index) { indices |= index << IndexBits * count++; }
    u32 IndexOf(u32 view) const { return indices >> IndexBits * view & (Most - 1); }
    bool operator==(const ActiveViews&) const = default;
};

// Stages are sets of `StageBit`s.
struct StageBindings {
    u32 stagesWithSpace = 0;        // a share of the push-constant space: it is never taken back
    u32 stagesTold = 0;             // the GPU may have constants for them
    u32 stagesWithTables = 0;       // and a binding table of constants
    u32 pixelSpace = 0;             // as in `CmdPushConstantSpace`
    u32 pixelCommands = 0;          // since that was written
    u32 cacheControl = 0;           // as in the header of `CmdStageConstants`
    u64 rootArguments = 0;          // the GPU's copy
    u64 blocks[std::size(Stages)];  // of the stages that have one
};

struct DrawState {
    const GraphicsPipelineState* pipeline = nullptr;  // the last that the GPU was told of
    // That one `isPlain` and has its constants, and neither GPU nor profile nor tool wants more done for a
    // draw. From there to another plain one it is a short way.
    bool isPlain = false;
    ActiveViews views;
    u32 viewInstanceMask = 0;
    u8 stencilReference = 0;
    bool isStencilCacheOptimized = false;
    // Pixel shaders get the depth-stencil view in their binding table, and the GPU leaves the stencil to
    // them. Nothing sets it yet.
    bool samplesDepth = false;
    std::array<f32, 4> blendFactor{};
    std::optional<CmdSamplePattern> samplePositions;  // the application's own
    StageBindings bindings;
    InputAssembly input;
    Viewports viewports;
    Scissors scissors;
    RenderTargetSlots targets;
    StreamOutputTargets streamOutput;
    std::shared_ptr<RootTableTracker> rootTables;  // only where the application's profile asks
};

}  // namespace BRIVO

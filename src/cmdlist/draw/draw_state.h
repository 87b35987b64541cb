#pragma once

#include <memory>
#include <optional>

#include "ddi/draws.h"
#include "gpu/commands/draw_state.h"

// The state that a command list keeps for its draws: what the application has set, and what the GPU was told
// of it. Arrays are valid only as far as their count or mask says, so that a reset need not clear them.

namespace BRIVO {

class GraphicsPipelineState;
class Resource;
class RootTableTracker;

struct InputAssembly {
    u32 topology = ddi::PrimitiveTopology::Undefined;
    ddi::IndexBufferView indexBuffer{};
    u32 viewSlots = 0;     // a bit for each slot that has a view; the others are null
    u32 changedSlots = 0;  // a bit for each slot that was set since the last draw
    ddi::VertexBufferView vertexBuffers[ddi::MaxVertexBufferViews];
};

struct Extent {
    u32 width = 0;
    u32 height = 0;

    explicit operator bool() const { return width != 0; }
    bool operator==(const Extent&) const = default;
};

struct Viewports {
    u32 count = 0;
    Extent clampedTo;  // the size that the GPU's viewports are cut to; empty if they are not
    ddi::Viewport viewports[ddi::MaxViewports];
    // Where the GPU's viewports and depth ranges lie; 0 if they have not been written since the last change.
    u32 clipStates = 0, depthRanges = 0;
};

struct Scissors {
    u32 count = 0;
    ddi::Rect rectangles[ddi::MaxViewports];
};

// Copies of the descriptors: the application may overwrite them right after binding them.
struct RenderTargetSlots {
    static constexpr u32 Max = 8;
    struct Slot {
        std::array<u32, 16> surface;
        u64 auxStateAddress;                       // 0 without a clear color in GPU memory
        u64 surfaceAddress;                        // of the surface state that the GPU has
        const Resource* fastClearedInOtherFormat;  // null unless views of another format may fast-clear it
    };

    u32 count = 0;
    u32 bindingTable = 0;  // of the pixel stage, counted from the surface-state base
    u32 nullTarget = 0;    // the null surface in `bindingTable`, for draws without a target
    bool hasDepthStencil = false;
    bool hasFastClearsOfOtherFormats = false;  // one of the slots has `fastClearedInOtherFormat`
    f32 depthClearValue = 0;
    CmdDepthBuffer depth = CmdDepthBuffer::Null();
    CmdStencilBuffer stencil;
    CmdHierDepthBuffer hierarchicalDepth;
    std::array<u32, 16> depthSurface;
    Slot slots[Max];
};

struct StreamOutputTargets {
    u32 enabledSlots = 0;
    // At first all of them: the previous list may have left its targets bound.
    u32 changedSlots = (1u << ddi::MaxStreamOutputBuffers) - 1;
    ddi::StreamOutputBufferView views[ddi::MaxStreamOutputBuffers];
};

// The views of a draw with view instancing. Other draws have one, whose index is 0.
struct ActiveViews {
    static constexpr u32 Max = 4, IndexBits = 2;
    u32 count = 1;
    u32 indices = 0;  // the first one in the lowest bits

    void Add(u32 index) { indices |= index << IndexBits * count++; }
    u32 IndexOf(u32 view) const { return indices >> IndexBits * view & (Max - 1); }
    bool operator==(const ActiveViews&) const = default;
};

// The `stagesWith` members are sets of `StageBit`s.
struct StageBindings {
    u32 stagesWithSpace = 0;         // with a share of the push-constant space, which they keep
    u32 stagesWithGpuConstants = 0;  // the GPU may have constants for them
    u32 stagesWithTables = 0;        // the GPU may have a binding table of constants for them
    u32 pixelSpace = 0;              // the pixel stage's share, as in `CmdPushConstantSpace`
    u32 pixelCommands = 0;           // commands for pixel constants since the share was last renewed
    u32 cacheControl = 0;            // as in the header of `CmdConstants`
    u64 rootArguments = 0;           // address of the GPU's copy
    u64 blocks[std::size(Stages)];   // GPU addresses, for the stages that have a block
};

struct DrawState {
    const GraphicsPipelineState* pipeline = nullptr;  // the last that the GPU was told of
    // Whether a change to another plain pipeline state (see `GraphicsPipelineState::isPlain`) can take a
    // short path. For that, `pipeline` must be plain and its constants written, and neither the GPU, the
    // application's profile nor a tool may need more work for each draw.
    bool isPlain = false;
    ActiveViews views;
    u32 viewInstanceMask = 0;
    u8 stencilReference = 0;
    bool isStencilCacheOptimized = false;
    // Pixel shaders get the depth-stencil view in their binding table, and the GPU itself neither tests nor
    // writes the stencil. Nothing sets it yet.
    bool samplesDepth = false;
    std::array<f32, 4> blendFactor{};
    std::optional<CmdSamplePattern> samplePositions;  // the application's own
    StageBindings bindings;
    InputAssembly input;
    Viewports viewports;
    Scissors scissors;
    RenderTargetSlots targets;
    StreamOutputTargets streamOutput;
    std::shared_ptr<RootTableTracker> rootTables;  // only if the application's profile asks for it
};

}  // namespace BRIVO

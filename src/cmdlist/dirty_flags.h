#pragma once

#include "base/types.h"

// What the GPU has yet to hear. A setter saves its value and raises a flag; the next draw or dispatch tests
// the flags once and writes what is behind. Work that disturbs the GPU's state raises flags too, and touches
// nobody's members.

namespace BRIVO {

enum class Dirty : u32 {
    // For draws
    GraphicsPipeline = 1u << 0,   // one was bound: what differs from the last one is enough
    GraphicsStateLost = 1u << 1,  // other work has run: all commands of the pipeline state
    DepthStencil = 1u << 2,       // the pipeline state's tests, with the stencil reference
    Topology = 1u << 3,
    IndexBuffer = 1u << 4,
    VertexBuffers = 1u << 5,      // the slots that the application has set
    FirstVertexBuffer = 1u << 6,  // slot 0, which built-in work uses
    RenderTargets = 1u << 7,      // with the depth, stencil and hierarchical-depth buffers
    Scissors = 1u << 8,           // also behind new render targets, to which they are clamped
    Viewports = 1u << 9,
    BlendFactor = 1u << 10,
    ViewInstances = 1u << 11,      // which of them are active
    GraphicsArguments = 1u << 12,  // the GPU's copy of the root arguments
    StreamOutput = 1u << 13,       // stays raised while a target is bound: every draw writes them
    SamplePattern = 1u << 14,      // the application's, or else that of the pipeline state
    ClearColors = 1u << 15,        // the GPU copies them into the surface states of the bound targets
    StencilCacheMode = 1u << 16,   // follows from the pipeline state and the depth buffer
    StageBlocks = 1u << 17,        // the values that stages want from the driver
    PushConstants = 1u << 18,      // the commands that point to these and to the root arguments

    // For dispatches
    ComputePipeline = 1u << 24,   // one was bound, maybe the same
    ComputeStateLost = 1u << 25,  // other work has run: no kernel is loaded any more
    ComputeKernel = 1u << 26,     // the walker does not start the pipeline state's kernel
    ComputeArguments = 1u << 27,
};

constexpr Dirty operator|(Dirty a, Dirty b) {
    return static_cast<Dirty>(static_cast<u32>(a) | static_cast<u32>(b));
}

constexpr Dirty operator-(Dirty flags, Dirty others) {
    return static_cast<Dirty>(static_cast<u32>(flags) & ~static_cast<u32>(others));
}

inline constexpr Dirty ReadByDispatches{0xFFu << 24}, ReadByDraws = Dirty{~0u} - ReadByDispatches;

// What draws lose to work of any other sort. A list raises it itself whenever it selects another
// buffer, and ComputeStateLost too: a draw or dispatch that finds no flag raised finds its buffer selected.
inline constexpr Dirty DisturbedByOtherWork =
    Dirty::GraphicsStateLost | Dirty::DepthStencil | Dirty::GraphicsArguments;

// Raised behind a clear, a copy or a resolve that draws. Work on hierarchical depth alone draws nothing, and
// disturbs only the RenderTargets.
inline constexpr Dirty DisturbedByBuiltIns = DisturbedByOtherWork | Dirty::Topology |
                                             Dirty::FirstVertexBuffer | Dirty::RenderTargets |
                                             Dirty::Scissors | Dirty::Viewports | Dirty::BlendFactor;

// The list before has left its own state in the GPU, and the memory that it points to may be gone.
inline constexpr Dirty AtListStart = DisturbedByOtherWork | Dirty::ComputeStateLost | Dirty::Topology |
                                     Dirty::IndexBuffer | Dirty::RenderTargets | Dirty::Viewports |
                                     Dirty::BlendFactor | Dirty::StreamOutput;

// Clear a flag only when its commands are written: writing them can fail.
class DirtyFlags {
  public:
    void Set(Dirty flags) { bits_ |= static_cast<u32>(flags); }
    void Clear(Dirty flags) { bits_ &= ~static_cast<u32>(flags); }
    bool Any(Dirty flags) const { return (bits_ & static_cast<u32>(flags)) != 0; }

  private:
    u32 bits_ = static_cast<u32>(AtListStart);
};

}  // namespace BRIVO

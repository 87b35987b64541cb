#pragma once

#include "base/types.h"

// What the GPU has yet to hear. A setter saves its value and raises a flag; the next draw or dispatch tests
// the flags once and writes what is behind. Work that disturbs the GPU's state raises flags too, and touches
// nobody's members.

namespace BRIVO {

enum class Dirty : u32 {
    // Of draws, in the order in which they are written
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
    ViewInstances = 1u << 11,      // their mask
    GraphicsArguments = 1u << 12,  // constants and binding tables of the stages
    StreamOutput = 1u << 13,       // stays raised while a target is bound: every draw writes them
    NullRenderTarget = 1u << 14,   // it has the sample count of the pipeline state
    ClearColors = 1u << 15,        // the GPU copies them into the surface states of the bound targets
    StencilCacheMode = 1u << 16,   // follows from the pipeline state and the depth buffer

    // Of dispatches
    ComputePipeline = 1u << 24,   // one was bound, maybe the same
    ComputeStateLost = 1u << 25,  // other work has run: no kernel is loaded any more
    ComputeKernel = 1u << 26,     // the walker does not start the pipeline state's kernel
    ComputeArguments = 1u << 27,
};

constexpr Dirty operator|(Dirty a, Dirty b) {
    return static_cast<Dirty>(static_cast<u32>(a) | static_cast<u32>(b));
}

inline constexpr Dirty ReadByDraws = Dirty::GraphicsPipeline | Dirty::GraphicsStateLost |
                                     Dirty::DepthStencil | Dirty::Topology | Dirty::IndexBuffer |
                                     Dirty::VertexBuffers | Dirty::FirstVertexBuffer | Dirty::RenderTargets |
                                     Dirty::Scissors | Dirty::Viewports | Dirty::BlendFactor |
                                     Dirty::ViewInstances | Dirty::GraphicsArguments | Dirty::StreamOutput |
                                     Dirty::NullRenderTarget | Dirty::ClearColors | Dirty::StencilCacheMode;
inline constexpr Dirty ReadByDispatches =
    Dirty::ComputePipeline | Dirty::ComputeStateLost | Dirty::ComputeKernel | Dirty::ComputeArguments;

// What draws lose to work of any other sort. A list raises it itself when it comes back to its graphics
// commands, as it raises ComputeStateLost for dispatches.
inline constexpr Dirty DisturbedByOtherWork =
    Dirty::GraphicsStateLost | Dirty::DepthStencil | Dirty::GraphicsArguments;

// Raised behind a clear, a copy or a resolve that draws. Work on hierarchical depth alone draws nothing, and
// disturbs only the RenderTargets.
inline constexpr Dirty DisturbedByBuiltIns = DisturbedByOtherWork | Dirty::Topology |
                                             Dirty::FirstVertexBuffer | Dirty::RenderTargets |
                                             Dirty::Scissors | Dirty::Viewports | Dirty::BlendFactor;

// Clear a flag only when its commands are written: writing them can fail.
class DirtyFlags {
  public:
    void Set(Dirty flags) { bits_ |= static_cast<u32>(flags); }
    void Clear(Dirty flags) { bits_ &= ~static_cast<u32>(flags); }
    bool Any(Dirty flags) const { return (bits_ & static_cast<u32>(flags)) != 0; }

  private:
    u32 bits_ = 0;
};

}  // namespace BRIVO

#pragma once

#include "base/types.h"

// The state that has changed since the GPU was last told. A setter saves its value and raises a flag; the
// next draw or dispatch tests the flags once and writes the state that they stand for. Built-in work that
// overwrites GPU state only raises flags: the saved values stay as they are.

namespace BRIVO {

enum class Dirty : u32 {
    // For draws
    GraphicsPipeline = 1u << 0,   // the next draw must check whether it has changed
    GraphicsStateLost = 1u << 1,  // other work has run: the next draw writes the whole pipeline state
    DepthStencil = 1u << 2,       // the pipeline state's tests, with the stencil reference
    Topology = 1u << 3,
    IndexBuffer = 1u << 4,
    VertexBuffers = 1u << 5,      // `InputAssembly::changedSlots`, which then must not be empty
    FirstVertexBuffer = 1u << 6,  // slot 0, which built-in work overwrites
    RenderTargets = 1u << 7,      // with the depth, stencil and hierarchical-depth buffers
    Scissors = 1u << 8,           // also after a change of render targets, which may clamp them
    Viewports = 1u << 9,
    BlendFactor = 1u << 10,
    ViewInstances = 1u << 11,      // which of them are active
    GraphicsArguments = 1u << 12,  // the GPU's copy of the root arguments
    StreamOutput = 1u << 13,       // stays raised while a target is bound: every draw binds it again
    SamplePattern = 1u << 14,      // the application's, or else that of the pipeline state
    ClearColors = 1u << 15,        // the GPU copies them into the surface states of the bound targets
    StencilCacheMode = 1u << 16,   // follows from the pipeline state and the depth buffer
    StageBlocks = 1u << 17,        // the values that stages need from the driver
    PushConstants = 1u << 18,      // the commands that point to the stage blocks and root arguments

    // For dispatches
    ComputePipeline = 1u << 24,   // the next dispatch must check whether it has changed
    ComputeStateLost = 1u << 25,  // other work has run: no kernel is loaded any more
    ComputeKernel = 1u << 26,     // another kernel may have been loaded after the pipeline state's
    ComputeArguments = 1u << 27,
};

constexpr Dirty operator|(Dirty a, Dirty b) {
    return static_cast<Dirty>(static_cast<u32>(a) | static_cast<u32>(b));
}

constexpr Dirty operator-(Dirty flags, Dirty others) {
    return static_cast<Dirty>(static_cast<u32>(flags) & ~static_cast<u32>(others));
}

inline constexpr Dirty ReadByDispatches{0xFFu << 24}, ReadByDraws = Dirty{~0u} - ReadByDispatches;

// The state of draws that any other kind of work overwrites. Selecting another buffer raises these flags and
// ComputeStateLost. So a draw or dispatch that finds none of its flags raised need not select its buffer.
inline constexpr Dirty DisturbedByOtherWork =
    Dirty::GraphicsStateLost | Dirty::DepthStencil | Dirty::GraphicsArguments;

// Raised by a clear, copy or resolve that draws. Operations on hierarchical depth draw nothing and raise only
// DisturbedByOtherWork and RenderTargets.
inline constexpr Dirty DisturbedByBuiltIns = DisturbedByOtherWork | Dirty::Topology |
                                             Dirty::FirstVertexBuffer | Dirty::RenderTargets |
                                             Dirty::Scissors | Dirty::Viewports | Dirty::BlendFactor;

// Raised when a list starts: the previous list has left its own state in the GPU, and the memory that this
// state points to may no longer exist.
inline constexpr Dirty AtListStart = DisturbedByOtherWork | Dirty::ComputeStateLost | Dirty::Topology |
                                     Dirty::IndexBuffer | Dirty::RenderTargets | Dirty::Viewports |
                                     Dirty::BlendFactor | Dirty::StreamOutput;

// Clear a flag only after its commands have been written, as writing them can fail.
class DirtyFlags {
  public:
    void Set(Dirty flags) { bits_ |= static_cast<u32>(flags); }
    void Clear(Dirty flags) { bits_ &= ~static_cast<u32>(flags); }
    bool Any(Dirty flags) const { return (bits_ & static_cast<u32>(flags)) != 0; }

  private:
    u32 bits_ = static_cast<u32>(AtListStart);
};

}  // namespace BRIVO

#pragma once

#include "blt/clear_depth_stencil.h"
#include "blt/subresources.h"

// Operations of the hierarchical-depth unit. They draw nothing, so they need no kernels, vertices or surface
// states.

namespace BRIVO {

class Resource;

enum class DepthHizOp {
    ResolveDepth,      // writes out the depths that only the hierarchy has, for readers that do not use it
    ResolveHierarchy,  // rebuilds the hierarchy from the depths
    None,              // for the stencil plane, which has no hierarchy
};

struct DepthHizOpParams {
    const Resource& texture;
    SubresourceRange range;
    DepthHizOp operation;
};
void BuildDepthHizOpKernelArgs(const DepthHizOpParams& params, const Device& device, CommandBuffer& commands);

// As `params` says, marks the rectangles as holding the view's clear depth, writes their stencil, or both.
void BuildHizDepthStencilClearKernelArgs(const ClearDepthStencilKernelParams& params, bool isPredicated,
                                         const Device& device, CommandBuffer& commands);

}  // namespace BRIVO

#pragma once

#include "blt/clear_depth_stencil.h"
#include "blt/subresources.h"

// Work of the hierarchical-depth unit: it draws nothing, and needs nothing but commands.

namespace BRIVO {

class Resource;

enum class DepthHizOp {
    ResolveDepth,      // writes the depths for which the hierarchy stands, for those who read without it
    ResolveHierarchy,  // builds the hierarchy anew from the depths
    None,              // of the stencil plane, which has no hierarchy
};

struct DepthHizOpParams {
    const Resource& texture;
    SubresourceRange range;
    DepthHizOp operation;
};
void BuildDepthHizOpKernelArgs(const DepthHizOpParams& params, const Device& device, CommandBuffer& commands);

// Marks the rectangles as holding the view's clear depth, and writes their stencil.
void BuildHizDepthStencilClearKernelArgs(const ClearDepthStencilKernelParams& params, bool isPredicated,
                                         const Device& device, CommandBuffer& commands);

}  // namespace BRIVO

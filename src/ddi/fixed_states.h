#pragma once

#include <cstddef>

#include "base/types.h"

// The runtime's descriptions of blending, rasterisation and depth and stencil tests, in their newest form.
// Older forms are the same records with less at the end.

namespace ddi {

struct TargetBlendDescription {
    u32 blendEnable;
    u32 logicOpEnable;
    u32 source;
    u32 destination;
    u32 operation;
    u32 sourceAlpha;
    u32 destinationAlpha;
    u32 alphaOperation;
    u32 logicOperation;
    u8 writeMask;
};

struct BlendDescription {
    u32 alphaToCoverage;
    u32 independentBlend;
    TargetBlendDescription targets[8];
    u32 reserved[4];
};
static_assert(sizeof(BlendDescription) == 344);

struct RasterizerDescription {
    u32 fillMode;
    u32 cullMode;
    u32 frontCounterClockwise;
    i32 depthBias;
    f32 depthBiasClamp;
    f32 slopeScaledDepthBias;
    u32 depthClip;
    u32 scissor;
    u32 multisample;
    u32 antialiasedLines;
    u32 forcedSampleCount;
    u32 conservative;
    u32 reserved[4];
};
static_assert(sizeof(RasterizerDescription) == 64);

struct StencilFaceDescription {
    u32 failOperation;
    u32 depthFailOperation;
    u32 passOperation;
    u32 function;
};

struct DepthStencilDescription {
    u32 depthEnable;
    u32 depthWriteMask;
    u32 depthFunction;
    u32 stencilEnable;
    u32 frontFaceEnable;
    u32 backFaceEnable;
    u8 stencilReadMask;
    u8 stencilWriteMask;
    StencilFaceDescription front;  // 28
    StencilFaceDescription back;
    u32 reserved[7];
};
static_assert(sizeof(DepthStencilDescription) == 88 && offsetof(DepthStencilDescription, front) == 28);

}  // namespace ddi

#pragma once

#include "ddi/format.h"
#include "ddi/rect.h"

// What the runtime passes to set the state of draws.

namespace ddi {

inline constexpr u32 MaxVertexBufferViews = 32;
inline constexpr u32 MaxViewports = 16;  // and scissor rectangles
inline constexpr u32 MaxStreamOutputBuffers = 4;

struct PrimitiveTopology {
    enum : u32 {
        Undefined,
        PointList,
        LineList,
        LineStrip,
        TriangleList,
        TriangleStrip,
        LineListWithAdjacency = 10,
        LineStripWithAdjacency,
        TriangleListWithAdjacency,
        TriangleStripWithAdjacency,
        PatchListOf1 = 33,  // and so on, by the number of control points
        PatchListOf32 = 64,
    };
};

struct IndexBufferView {
    u64 address;
    u32 size;
    Format format;
};
static_assert(sizeof(IndexBufferView) == 16);

struct VertexBufferView {
    u64 address;
    u32 size;
    u32 stride;
};
static_assert(sizeof(VertexBufferView) == 16);

struct StreamOutputBufferView {
    u64 address;
    u64 size;
    u64 filledSizeAddress;  // where the GPU counts the bytes that it has written
};
static_assert(sizeof(StreamOutputBufferView) == 24);

struct Viewport {
    f32 left;
    f32 top;
    f32 width;
    f32 height;
    f32 minDepth;
    f32 maxDepth;
};
static_assert(sizeof(Viewport) == 24);

}  // namespace ddi

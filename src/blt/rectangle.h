#pragma once

#include <algorithm>
#include <array>
#include <bit>

#include "ddi/rect.h"

// Built-in operations draw rectangles. Each has three vertices: right bottom, left bottom, left top.

namespace BRIVO {

// The largest width and height of a render target.
inline constexpr u32 LargestTarget = 16384;

// In pixels; right and bottom are exclusive.
struct Area {
    u32 left, top, right, bottom;

    u32 Width() const { return right - left; }
    u32 Height() const { return bottom - top; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
};

// The part of an application's rectangle that lies inside a view.
inline Area Clip(const ddi::Rect& rect, u32 width, u32 height) {
    const auto inside = [](i32 edge, u32 size) {
        return std::min(static_cast<u32>(std::max(edge, 0)), size);
    };
    return {inside(rect.left, width), inside(rect.top, height), inside(rect.right, width),
            inside(rect.bottom, height)};
}

inline bool Covers(const ddi::Rect& rect, u32 width, u32 height) {
    return rect.left <= 0 && rect.top <= 0 && rect.right >= i64{width} && rect.bottom >= i64{height};
}

// For draws without a kernel, which need only positions.
struct PlainRectangle {
    struct Vertex {
        f32 x, y, z, w;
    } vertices[3];

    explicit PlainRectangle(const Area& area, f32 depth = 1)
        : vertices{{static_cast<f32>(area.right), static_cast<f32>(area.bottom), depth, 1},
                   {static_cast<f32>(area.left), static_cast<f32>(area.bottom), depth, 1},
                   {static_cast<f32>(area.left), static_cast<f32>(area.top), depth, 1}} {}
};

// Each vertex also holds four dwords for the kernel.
struct KernelRectangle {
    using Attribute = std::array<u32, 4>;
    struct Vertex {
        PlainRectangle::Vertex position;
        Attribute attribute;
    } vertices[3];

    // The same value for all pixels.
    KernelRectangle(const Area& area, const Attribute& value) {
        const PlainRectangle corners(area);
#pragma GCC unroll 3  // so that the corners stay in registers
        for (u32 i = 0; i < 3; ++i) vertices[i] = {corners.vertices[i], value};
    }
    // Each pixel gets its position in `source`, then `third` and `fourth`.
    KernelRectangle(const Area& area, const Area& source, f32 third, f32 fourth = 0) {
        const PlainRectangle corners(area), from(source);
#pragma GCC unroll 3
        for (u32 i = 0; i < 3; ++i) {
            const std::array<f32, 4> place{from.vertices[i].x, from.vertices[i].y, third, fourth};
            vertices[i] = {corners.vertices[i], std::bit_cast<Attribute>(place)};
        }
    }
};
static_assert(sizeof(PlainRectangle) == 48 && sizeof(KernelRectangle) == 96);

}  // namespace BRIVO

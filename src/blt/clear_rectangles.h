#pragma once

#include <span>

#include "blt/dispatch_package.h"

namespace BRIVO {

// The part of a view that a clear covers: the application's rectangles, cut down to the view, or the whole
// view if there are none.
class ClearRectangles {
  public:
    ClearRectangles(std::span<const ddi::Rect> rects, u32 width, u32 height)
        : rects_(rects), width_(width), height_(height) {}

    bool IsWholeView() const { return rects_.empty(); }
    // Whether there are no rectangles, or a single one that covers the whole view. Fast clears need this.
    bool CoverWholeView() const {
        return IsWholeView() || (rects_.size() == 1 && Covers(rects_[0], width_, height_));
    }

    template <class Visit>  // void(const Area&)
    void ForEach(Visit&& visit) const {
        if (IsWholeView()) visit(Area{0, 0, width_, height_});
        for (const ddi::Rect& rect : rects_) {
            const Area area = Clip(rect, width_, height_);
            if (!area.IsEmpty()) visit(area);
        }
    }
    bool IsEmpty() const {
        bool isEmpty = true;
        ForEach([&](const Area&) { isEmpty = false; });
        return isEmpty;
    }

    // Writes the vertices of the covered part, which the draws of all slices share. `value` is what the
    // constructor of Rectangle takes besides the area.
    template <class Rectangle, class Value>
    KernelDispatchPackage::Vertices WriteClearRectVertices(KernelDispatchPackage& package,
                                                           const Value& value) const {
        KernelDispatchPackage::Vertices vertices;
        const auto most = static_cast<u32>(std::max<std::size_t>(rects_.size(), 1));
        Rectangle* const places = package.ReserveRectangles<Rectangle>(most, vertices);
        vertices.rectangles = 0;
        ForEach([&](const Area& area) { ::new (places + vertices.rectangles++) Rectangle(area, value); });
        return vertices;
    }

  private:
    std::span<const ddi::Rect> rects_;
    u32 width_;
    u32 height_;
};

// The size of a mip. `field` holds the size of mip 0, less 1.
constexpr u32 MipSizeOf(u32 field, u32 mip) {
    return std::max((field + 1) >> mip, 1u);
}

}  // namespace BRIVO

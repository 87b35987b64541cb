#pragma once

#include <optional>

#include "sim/gpu/gpu.h"
#include "sim/gpu/pixel_surface.h"

namespace sim {

// Carries out the driver's own kernels that draw rectangles, by the number in their code: flat clears and
// copies move real bytes. Resolves do nothing here: their draws can be looked at.
class BuiltinKernels {
  public:
    explicit BuiltinKernels(GpuMemory& memory) : memory_(memory) {}
    void operator()(const Draw& draw);

  private:
    struct Rectangle;

    std::optional<u32> KernelOf(const Draw& draw);
    Rectangle RectangleAt(const Draw& draw, u32 number);
    PixelSurface SurfaceAt(const Draw& draw, u32 entry, PixelSurface::Use use);
    void Clear(const Rectangle& rectangle, const PixelSurface& target);
    void Copy(const Rectangle& rectangle, const PixelSurface& target, const PixelSurface& source);
    void CopyRows(const Rectangle& rectangle, const PixelSurface& target, const PixelSurface& source);

    GpuMemory& memory_;
};

}  // namespace sim

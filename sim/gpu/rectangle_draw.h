#pragma once

#include <optional>

#include "sim/gpu/element_format.h"
#include "sim/gpu/gpu.h"
#include "sim/gpu/pixel_surface.h"

namespace sim {

// One rectangle of a list, as defined by its three vertices.
struct DrawnRectangle {
    u32 left, top, right, bottom;
    f32 depth;
    // The attributes of the top left and the bottom right vertex, which the kernel reads.
    Channels first, last;

    // In copies, the attributes are coordinates in the source.
    u32 SourceLeft() const { return Coordinate(first[0]); }
    u32 SourceTop() const { return Coordinate(first[1]); }
    u32 SourceSlice() const { return Coordinate(first[2]); }
    u32 SourceRight() const { return Coordinate(last[0]); }
    u32 SourceBottom() const { return Coordinate(last[1]); }

    // Returns the part inside the target, of which the GPU draws only the first 16384 rows and columns.
    DrawnRectangle ClippedTo(const PixelSurface& target) const;

  private:
    static u32 Coordinate(u32 bits) { return static_cast<u32>(std::bit_cast<f32>(bits)); }
};

// Finds in the GPU's state and memory what a draw of a rectangle list uses. Only the driver itself draws such
// lists.
class RectangleDraw {
  public:
    static bool Is(const Draw& draw);
    RectangleDraw(GpuMemory& gpuMemory, const Draw& ofDraw) : memory(gpuMemory), draw(ofDraw) {}

    // The number in the pixel shader's code; none if the draw runs no kernel.
    std::optional<u32> Kernel() const;
    std::vector<DrawnRectangle> Rectangles() const;
    // Entry 0 of the binding table is the target, entry 1 the source.
    std::array<u32, 16> SurfaceState(u32 entry) const;
    // Throws GpuFault if the rasterizer has another sample count.
    PixelSurface Target() const;
    PixelSurface Source() const;
    // The last command of this name. Throws GpuFault if there was none.
    const Command& InForce(std::string_view name) const;

    GpuMemory& memory;
    const Draw& draw;
};

}  // namespace sim

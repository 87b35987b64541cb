#include "sim/gpu/rectangle_draw.h"

#include <algorithm>

#include "blt/kernel_placeholder.h"
#include "sim/gpu/fast_clears.h"

namespace sim {

DrawnRectangle DrawnRectangle::ClippedTo(const PixelSurface& target) const {
    constexpr u32 Largest = 16384;
    DrawnRectangle clipped = *this;
    clipped.right = std::max(left, static_cast<u32>(std::min<u64>({right, target.Width(), Largest})));
    clipped.bottom = std::max(top, std::min({bottom, target.Height(), Largest}));
    return clipped;
}

bool RectangleDraw::Is(const Draw& draw) {
    constexpr u32 RectangleList = 15;
    const Command* topology = draw.state->Find("CmdTopology");
    return topology != nullptr && (*topology)[1] == RectangleList;
}

const Command& RectangleDraw::InForce(std::string_view name) const {
    const Command* command = draw.state->Find(name);
    if (command == nullptr) throw GpuFault("A draw of rectangles has no " + std::string(name) + ".");
    return *command;
}

std::optional<u32> RectangleDraw::Kernel() const {
    constexpr u32 Widths = 7, FastClearOrResolve = 0x1C0;
    const Command& shader = InForce("CmdPixelShader");
    const Command* extra = draw.state->Find("CmdPixelShaderExtra");
    const bool isOff = extra != nullptr && (*extra)[1] >> 31 == 0;
    if (isOff || (shader[6] & Widths) == 0 || (shader[6] & FastClearOrResolve) != 0) return std::nullopt;
    const u64 address = draw.bases.instructions + (shader.Address(1) & ~u64{63});
    const auto code = memory.Through(Cache::Instructions).Load<std::array<u32, 2>>(address);
    if (code[0] != BRIVO::KernelPlaceholder::Magic)
        throw GpuFault("A draw of rectangles has no built-in kernel.");
    return code[1];
}

std::vector<DrawnRectangle> RectangleDraw::Rectangles() const {
    struct Vertex {
        f32 x, y, z, w;
        Channels attribute;
    };
    const auto found = draw.state->vertexBuffers.find(0);
    if (found == draw.state->vertexBuffers.end()) throw GpuFault("A draw of rectangles has no vertices.");
    const auto [fields, low, high, size] = found->second;
    const u32 stride = fields & 0xFFF;
    if (u64{draw.startVertex + draw.vertexCount} * stride > size)
        throw GpuFault("A draw of rectangles reads outside its vertex buffer.");
    const auto vertex = [&, address = u64{high} << 32 | low](u32 number) {
        Vertex read{};
        memory.Through(Cache::VertexFetch)
            .Read(address + (draw.startVertex + number) * stride, &read, std::min<u64>(stride, sizeof read));
        return read;
    };

    std::vector<DrawnRectangle> rectangles;
    for (u32 i = 0; i + 3 <= draw.vertexCount; i += 3) {
        const Vertex last = vertex(i), corner = vertex(i + 1), first = vertex(i + 2);
        if (corner.x != first.x || corner.y != last.y || first.x < 0 || first.y < 0 || last.x < first.x ||
            last.y < first.y)
            throw GpuFault("Three vertices do not form a rectangle.");
        rectangles.push_back({static_cast<u32>(first.x), static_cast<u32>(first.y), static_cast<u32>(last.x),
                              static_cast<u32>(last.y), first.z, first.attribute, last.attribute});
    }
    return rectangles;
}

std::array<u32, 16> RectangleDraw::SurfaceState(u32 entry) const {
    GpuMemory& states = memory.Through(Cache::State);
    const GpuBase heap = draw.bases.surfaceState;
    const u32 offset = states.Load<u32>(heap + InForce("CmdBindingTablePS")[1] + 4 * entry);
    return states.Load<std::array<u32, 16>>(heap + offset);
}

PixelSurface RectangleDraw::Target() const {
    const std::array<u32, 16> state = SurfaceState(0);
    const PixelSurface target =
        ThroughCompression(memory.Through(Cache::RenderTargets), state, {state, PixelSurface::Use::Target});
    const Command* multisample = draw.state->Find("CmdMultisample");
    if (target.Samples() != 1u << (multisample != nullptr ? (*multisample)[1] >> 1 & 7 : 0))
        throw GpuFault("The rasterizer and the target have different sample counts.");
    return target;
}

PixelSurface RectangleDraw::Source() const {
    const std::array<u32, 16> state = SurfaceState(1);
    return ThroughCompression(memory.Through(Cache::Textures), state, {state, PixelSurface::Use::Source});
}

}  // namespace sim

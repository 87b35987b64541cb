#include "sim/gpu/builtin_kernels.h"

#include <algorithm>
#include <cmath>

#include "blt/kernel_code.h"

namespace sim {

namespace {

enum Kernel : u32 {
    ClearTiled = 1,
    ClearLinear = 4,
    CopyTexels = 11,
    CopyBufferBytes = 18,  // the source begins some bytes before the address in its surface state
    CopyMultisampled = 22,
    CopyVolume = 213,
};

constexpr u32 RectangleList = 15;

// The corners that a rectangle list names: right bottom, left bottom, left top.
struct Vertex {
    f32 x, y, z, w;
    union {
        f32 source[4];  // coordinates
        u32 value[4];   // of a clear, or the bytes of a shift
    };
};
static_assert(sizeof(Vertex) == 32);

// How a clear's four values become an element.
struct Channels {
    u32 format;
    u32 count;
    u32 bits;
    bool isNormalized;
    bool isBlueFirst = false;
};
constexpr Channels KnownFormats[] = {
    {0x000, 4, 32, false}, {0x001, 4, 32, false},     {0x002, 4, 32, false}, {0x080, 4, 16, true},
    {0x082, 4, 16, false}, {0x083, 4, 16, false},     {0x085, 2, 32, false}, {0x086, 2, 32, false},
    {0x087, 2, 32, false}, {0x0C0, 4, 8, true, true}, {0x0C7, 4, 8, true},   {0x0CA, 4, 8, false},
    {0x0CB, 4, 8, false},  {0x0CC, 2, 16, true},      {0x0CE, 2, 16, false}, {0x0CF, 2, 16, false},
    {0x0D6, 1, 32, false}, {0x0D7, 1, 32, false},     {0x0D8, 1, 32, false}, {0x106, 2, 8, true},
    {0x109, 2, 8, false},  {0x10D, 1, 16, false},     {0x140, 1, 8, true},   {0x143, 1, 8, false},
};

std::array<u8, 16> EncodeElement(u32 format, const u32 (&values)[4]) {
    const auto channels = std::find_if(std::begin(KnownFormats), std::end(KnownFormats),
                                       [&](const Channels& known) { return known.format == format; });
    if (channels == std::end(KnownFormats)) throw GpuFault("A clear uses the format " + Hex(format) + ".");
    std::array<u8, 16> element{};
    for (u32 i = 0; i < channels->count; ++i) {
        const u32 from = channels->isBlueFirst && i < 3 ? 2 - i : i;
        u32 value = values[from];
        if (channels->isNormalized) {
            const f32 most = static_cast<f32>((1u << channels->bits) - 1);
            value = static_cast<u32>(std::lround(std::clamp(std::bit_cast<f32>(value), 0.0f, 1.0f) * most));
        }
        std::memcpy(&element[i * channels->bits / 8], &value, channels->bits / 8);
    }
    return element;
}

}  // namespace

struct BuiltinKernels::Rectangle {
    Vertex vertices[3];

    u32 Left() const { return static_cast<u32>(vertices[2].x); }
    u32 Top() const { return static_cast<u32>(vertices[2].y); }
    u32 Right() const { return static_cast<u32>(vertices[0].x); }
    u32 Bottom() const { return static_cast<u32>(vertices[0].y); }
    // The source coordinate that belongs to a pixel's left or upper edge.
    u32 SourceX(u32 x) const {
        const f32 step = (vertices[0].source[0] - vertices[2].source[0]) / static_cast<f32>(Right() - Left());
        return static_cast<u32>(vertices[2].source[0] + static_cast<f32>(x - Left()) * step);
    }
    u32 SourceY(u32 y) const {
        const f32 step = (vertices[0].source[1] - vertices[2].source[1]) / static_cast<f32>(Bottom() - Top());
        return static_cast<u32>(vertices[2].source[1] + static_cast<f32>(y - Top()) * step);
    }
};

std::optional<u32> BuiltinKernels::KernelOf(const Draw& draw) {
    const Command* topology = draw.state->Find("CmdTopology");
    const Command* shader = draw.state->Find("CmdPixelShader");
    if (topology == nullptr || (*topology)[1] != RectangleList || shader == nullptr) return std::nullopt;
    const bool isOn = ((*shader)[6] & 7) != 0;
    if (!isOn) return std::nullopt;
    const u64 address = draw.bases.instructions + (shader->Address(1) & ~u64{63});
    const auto code = memory_.Load<std::array<u32, 2>>(address);
    if (code[0] != BRIVO::KernelCode::Magic) return std::nullopt;
    return code[1];
}

BuiltinKernels::Rectangle BuiltinKernels::RectangleAt(const Draw& draw, u32 number) {
    const auto buffer = draw.state->vertexBuffers.find(0);
    if (buffer == draw.state->vertexBuffers.end()) throw GpuFault("A built-in kernel has no vertices.");
    const u64 vertices = u64{buffer->second[2]} << 32 | buffer->second[1];
    return memory_.Load<Rectangle>(vertices + (draw.startVertex + 3 * number) * sizeof(Vertex));
}

PixelSurface BuiltinKernels::SurfaceAt(const Draw& draw, u32 entry, PixelSurface::Use use) {
    const Command* table = draw.state->Find("CmdBindingTablePS");
    if (table == nullptr) throw GpuFault("A built-in kernel has no binding table.");
    const u64 heap = draw.bases.surfaceState;
    const u32 offset = memory_.Load<u32>(heap + (*table)[1] + 4 * entry);
    return {memory_.Load<std::array<u32, 16>>(heap + offset), use};
}

void BuiltinKernels::operator()(const Draw& draw) {
    const std::optional<u32> kernel = KernelOf(draw);
    if (!kernel) return;
    for (u32 i = 0; i < draw.vertexCount / 3; ++i) {
        const Rectangle rectangle = RectangleAt(draw, i);
        switch (*kernel) {
            case ClearTiled:
            case ClearLinear:
                Clear(rectangle, SurfaceAt(draw, 0, PixelSurface::Use::Target));
                break;
            case CopyTexels:
            case CopyMultisampled:
            case CopyVolume:
                Copy(rectangle, SurfaceAt(draw, 0, PixelSurface::Use::Target),
                     SurfaceAt(draw, 1, PixelSurface::Use::Source));
                break;
            case CopyBufferBytes:
                CopyRows(rectangle, SurfaceAt(draw, 0, PixelSurface::Use::Target),
                         SurfaceAt(draw, 1, PixelSurface::Use::Source));
                break;
            default:
                break;
        }
    }
}

void BuiltinKernels::Clear(const Rectangle& rectangle, const PixelSurface& target) {
    const std::array<u8, 16> element = EncodeElement(target.FormatCode(), rectangle.vertices[0].value);
    for (u32 y = rectangle.Top(); y < rectangle.Bottom(); ++y) {
        for (u32 x = rectangle.Left(); x < rectangle.Right(); ++x) {
            memory_.Write(target.AddressOf(x, y), element.data(), target.ElementSize());
        }
    }
}

void BuiltinKernels::Copy(const Rectangle& rectangle, const PixelSurface& target,
                          const PixelSurface& source) {
    const u32 size = std::min(target.ElementSize(), source.ElementSize());
    const u32 depthSlice = static_cast<u32>(rectangle.vertices[2].source[2]);
    std::array<u8, 16> element;
    for (u32 y = rectangle.Top(); y < rectangle.Bottom(); ++y) {
        for (u32 x = rectangle.Left(); x < rectangle.Right(); ++x) {
            memory_.Read(source.AddressOf(rectangle.SourceX(x), rectangle.SourceY(y), depthSlice),
                         element.data(), size);
            memory_.Write(target.AddressOf(x, y), element.data(), size);
        }
    }
}

// Both surfaces are rows of one buffer each.
void BuiltinKernels::CopyRows(const Rectangle& rectangle, const PixelSurface& target,
                              const PixelSurface& source) {
    std::vector<u8> row(u64{rectangle.Right() - rectangle.Left()} * target.ElementSize());
    for (u32 y = rectangle.Top(); y < rectangle.Bottom(); ++y) {
        memory_.Read(source.AddressOf(rectangle.Left(), y) - rectangle.vertices[0].value[0], row.data(),
                     row.size());
        memory_.Write(target.AddressOf(rectangle.Left(), y), row.data(), row.size());
    }
}

}  // namespace sim

#include "sim/gpu/fast_clears.h"

#include <algorithm>

#include "sim/gpu/depth_hierarchy.h"

namespace sim {

namespace {

using SurfaceState = std::array<u32, 16>;

struct StoredMark {
    static constexpr u32 Cleared = 0x524C43FC, Compressed = 0x504D4353;
    u32 magic;
    u32 size;  // the width of what was cleared, or the bits of a compressed channel
};
// The mark of each mip has a cache line of its own.
constexpr u64 MarkStep = 64;

enum AuxiliaryMode : u32 { Compression = 1, HierarchicalDepth = 3, LosslessCompression = 5 };

u32 ModeOf(const SurfaceState& state) {
    return state[6] & 7;
}

u32 ChannelBitsOf(u32 format) {
    const ElementFormat& elements = ElementFormat::Of(format);
    if (!elements.HasLosslessCompression())
        throw GpuFault("The format " + Hex(format) +
                       " is accessed through lossless compression, which it does not support.");
    return elements.bits[0];
}

// Copies view depth buffers in other formats of the same size, so the depth format follows from the size.
ElementBytes ClearValueOf(const SurfaceState& state, const PixelSurface& surface) {
    constexpr u32 Float32 = 0x0D8, Unorm24 = 0x0D9, Unorm16 = 0x10A;
    u32 format = surface.FormatCode();
    if (ModeOf(state) == HierarchicalDepth && format != Unorm24)
        format = surface.ElementSize() == 2 ? Unorm16 : Float32;
    return ElementFormat::Of(format).Encode({state[12], state[13], state[14], state[15]});
}

// Each pixel that a fast clear or its resolve draws covers 256 bytes in each of 32 rows.
void ExpectWholeMip(const RectangleDraw& draw, const PixelSurface& target) {
    const u64 columns = (target.Width() * target.ElementSize() + 255) / 256,
              rows = (target.Height() + 31) / 32;
    const auto fits = [](u32 drawn, u64 needed) { return drawn == needed + needed % 2; };
    for (const DrawnRectangle& drawn : draw.Rectangles()) {
        if (target.Samples() == 1 && drawn.left == 0 && drawn.top == 0 && fits(drawn.right, columns) &&
            fits(drawn.bottom, rows))
            return;
    }
    throw GpuFault("A fast clear or its resolve does not draw the whole mip.");
}

void Recompress(GpuMemory& memory, const PixelSurface& surface, const FastClearMark& mark,
                bool isCompressed) {
    if (mark.IsCompressed() == isCompressed) return;
    const PixelSurface before = surface.Compressed(!isCompressed), after = surface.Compressed(isCompressed);
    std::vector<u8> row(surface.Width() * surface.ElementSize());
    for (u32 y = 0; y < surface.Height(); ++y) {
        before.Read(memory, {0, y}, row);
        after.Write(memory, {0, y}, row);
    }
    mark.SetCompressed(isCompressed);
}

}  // namespace

FastClearMark::FastClearMark(GpuMemory& memory, u64 auxiliary, u64 pitch, u32 arrayPitch,
                             const PixelSurface& surface)
    : memory_(memory),
      address_((auxiliary & 0xFFFF'FFFF'FFFF) + pitch * arrayPitch * surface.Described().firstSlice +
               MarkStep * surface.Described().mip),
      width_(static_cast<u32>(surface.Width())) {}

std::optional<FastClearMark> FastClearMark::Of(GpuMemory& memory, const SurfaceState& state,
                                               const PixelSurface& surface) {
    constexpr u64 TileWidth = 128;
    const u32 mode = ModeOf(state);
    if (mode != Compression && mode != HierarchicalDepth && mode != LosslessCompression) return std::nullopt;
    FastClearMark mark(memory, u64{state[11]} << 32 | (state[10] & ~0xFFFu),
                       ((state[6] >> 3 & 0x1FF) + 1) * TileWidth, 4 * (state[6] >> 16 & 0x7FFF), surface);
    if (mode == LosslessCompression) mark.channelBits_ = ChannelBitsOf(surface.FormatCode());
    return mark;
}

u32 FastClearMark::ClearedWidth() const {
    const auto mark = memory_.Load<StoredMark>(address_);
    return mark.magic == StoredMark::Cleared ? mark.size : 0;
}

void FastClearMark::Set(bool isCleared) const {
    memory_.Store<StoredMark>(address_, isCleared ? StoredMark{StoredMark::Cleared, width_} : StoredMark{});
}

bool FastClearMark::IsCompressed() const {
    return memory_.Load<StoredMark>(address_).magic == StoredMark::Compressed;
}

void FastClearMark::SetCompressed(bool isCompressed) const {
    memory_.Store<StoredMark>(address_,
                              isCompressed ? StoredMark{StoredMark::Compressed, channelBits_} : StoredMark{});
}

void FastClearMark::Validate(bool isReplaced) const {
    const auto [magic, size] = memory_.Load<StoredMark>(address_);
    const bool hasOtherChannels = magic == StoredMark::Compressed && size != channelBits_;
    const bool isMark = magic == 0 || magic == StoredMark::Cleared || magic == StoredMark::Compressed;
    if (isMark && !hasOtherChannels) return;
    if (isReplaced) return Set(false);
    if (!isMark) throw GpuFault("An auxiliary surface still has the previous content of its memory.");
    throw GpuFault("A surface compressed with channels of " + std::to_string(size) +
                   " bits is accessed with channels of " + std::to_string(channelBits_) + " bits.");
}

void Fill(GpuMemory& memory, const PixelSurface& surface, const DrawnRectangle& rectangle,
          const ElementBytes& element) {
    const DrawnRectangle area = rectangle.ClippedTo(surface);
    const u32 size = surface.ElementSize();
    std::vector<u8> row(u64{area.right - area.left} * size);
    for (u64 offset = 0; offset < row.size(); offset += size)
        std::copy_n(element.begin(), size, &row[offset]);
    for (u32 sample = 0; sample < surface.Samples(); ++sample) {
        for (u32 y = area.top; y < area.bottom; ++y) surface.Write(memory, {area.left, y, 0, sample}, row);
    }
}

DrawnRectangle AllOf(const PixelSurface& surface) {
    return {.right = static_cast<u32>(surface.Width()), .bottom = surface.Height()};
}

bool Covers(const DrawnRectangle& rectangle, const PixelSurface& surface) {
    return rectangle.left == 0 && rectangle.top == 0 && rectangle.right >= surface.Width() &&
           rectangle.bottom >= surface.Height();
}

PixelSurface ThroughCompression(GpuMemory& memory, const SurfaceState& state, const PixelSurface& surface) {
    if (ModeOf(state) != LosslessCompression) return surface;
    return surface.Compressed(FastClearMark::Of(memory, state, surface)->IsCompressed());
}

std::optional<ElementBytes> FastClearedElement(GpuMemory& memory, const SurfaceState& state,
                                               const PixelSurface& surface) {
    const auto mark = FastClearMark::Of(memory, state, surface);
    if (mark) mark->Validate(false);
    if (ModeOf(state) == HierarchicalDepth) DepthHierarchy(memory, *mark, surface).ExpectValid("A shader");
    if (!mark || !mark->IsSet()) return std::nullopt;
    return ClearValueOf(state, surface);
}

void PrepareTarget(GpuMemory& memory, const SurfaceState& state,
                   const std::vector<DrawnRectangle>& rectangles) {
    constexpr u32 Null = 7;
    if (state[0] >> 29 == Null || ModeOf(state) == 0) return;
    const PixelSurface target(state, PixelSurface::Use::Target);
    const auto mark = FastClearMark::Of(memory, state, target);
    if (!mark) return;
    // On a real GPU, each pixel of a multisampled surface has a mark, which a draw to the pixel overwrites.
    mark->Validate(target.Samples() > 1 ||
                   std::ranges::any_of(rectangles, [&](auto& drawn) { return Covers(drawn, target); }));
    if (mark->IsSet()) {
        Fill(memory, target, AllOf(target), ClearValueOf(state, target));
        mark->Set(false);
    }
    if (ModeOf(state) == LosslessCompression) Recompress(memory, target, *mark, true);
}

bool RunFastClearOrResolve(const RectangleDraw& draw) {
    constexpr u32 FastClear = 0x100, Resolve = 0xC0, PartialResolve = 0x40;
    const u32 work = draw.InForce("CmdPixelShader")[6] & (FastClear | Resolve);
    if (work == 0) return false;
    const PixelSurface target = draw.Target();
    GpuMemory& targets = draw.memory.Through(Cache::RenderTargets);
    const auto mark = FastClearMark::Of(targets, draw.SurfaceState(0), target);
    if (!mark) throw GpuFault("A fast clear or its resolve has no auxiliary surface.");
    ExpectWholeMip(draw, target);
    mark->Validate(true);
    if (work == FastClear) {
        mark->Set(true);
    } else if (mark->IsSet()) {
        Fill(targets, target, AllOf(target), ClearValueOf(draw.SurfaceState(0), target));
        mark->Set(false);
    } else if (work != PartialResolve) {
        Recompress(targets, target, *mark, false);
    }
    return true;
}

}  // namespace sim

#include "sim/gpu/surface_view.h"

#include <algorithm>

#include "sim/gpu/fast_clears.h"

namespace sim {

namespace {

struct StateField {
    u32 dword, position, width;
    u32 In(const std::array<u32, 16>& state) const { return state[dword] >> position & ((1u << width) - 1); }
};
constexpr StateField Type{0, 29, 3}, Width{2, 0, 14}, Height{2, 16, 14}, Pitch{3, 0, 18}, FirstMip{5, 4, 4};
constexpr StateField Selects[] = {{7, 25, 3}, {7, 22, 3}, {7, 19, 3}, {7, 16, 3}};
constexpr StateField LastElementLow{2, 0, 7}, LastElementMiddle{2, 16, 14}, LastElementHigh{3, 21, 11};
constexpr u32 AddressDword = 8;

constexpr u32 BufferType = 4, NullType = 7;
constexpr u32 SelectOne = 1, SelectRed = 4;

u64 SizeOfBuffer(const std::array<u32, 16>& state) {
    const u64 last = LastElementLow.In(state) | LastElementMiddle.In(state) << LastElementLow.width |
                     LastElementHigh.In(state) << (LastElementLow.width + LastElementMiddle.width);
    return (last + 1) * (Pitch.In(state) + 1);
}

}  // namespace

SurfaceView::SurfaceView(GpuMemory& memory, const std::array<u32, 16>& state) : memory_(memory) {
    if (Type.In(state) == NullType) return;
    if (Type.In(state) == BufferType) {
        address_ = base::Load<u64>(&state[AddressDword]);
        size_ = SizeOfBuffer(state);
        return;
    }
    texture_ = ThroughCompression(memory, state, {state, PixelSurface::Use::Source});
    clearValue_ = FastClearedElement(memory, state, *texture_);
    format_ = &ElementFormat::Of(texture_->FormatCode());
    width_ = std::max((Width.In(state) + 1) >> FirstMip.In(state), 1u);
    height_ = std::max((Height.In(state) + 1) >> FirstMip.In(state), 1u);
    for (u32 i = 0; i < 4; ++i) selects_[i] = Selects[i].In(state);
}

u64 SurfaceView::Size() const {
    if (texture_) throw GpuFault("A kernel finds a texture where it expects a buffer.");
    return size_;
}

u32 SurfaceView::LoadDword(u64 offset) const {
    return offset + sizeof(u32) <= Size() ? memory_.Load<u32>(address_ + offset) : 0;
}

void SurfaceView::StoreDword(u64 offset, u32 value) const {
    if (offset + sizeof(u32) <= Size()) memory_.Store<u32>(address_ + offset, value);
}

const ElementFormat* SurfaceView::Format() const {
    if (size_ != 0) throw GpuFault("A kernel finds a buffer where it expects a texture.");
    return format_;
}

Channels SurfaceView::LoadTexel(u32 x, u32 y) const {
    if (!HasTexel(x, y)) return {};
    ElementBytes element{};
    texture_->Read(memory_, {x, y}, std::span(element).first(format_->Size()));
    const Channels stored = format_->Decode(clearValue_.value_or(element));
    Channels channels{};
    for (u32 i = 0; i < 4; ++i) {
        if (selects_[i] >= SelectRed) channels[i] = stored[selects_[i] - SelectRed];
        if (selects_[i] == SelectOne) channels[i] = format_->One();
    }
    return channels;
}

void SurfaceView::StoreTexel(u32 x, u32 y, const Channels& channels) const {
    if (!HasTexel(x, y)) return;
    if (format_->number == ElementFormat::Number::Srgb)
        throw GpuFault("A kernel stores through a view of an sRGB format.");
    const ElementBytes element = format_->Encode(channels);
    texture_->Write(memory_, {x, y}, std::span(element).first(format_->Size()));
}

}  // namespace sim

#include "passes/anti_aliasing/working_data.h"

// One row of four threads for each listed quad, with one thread for each pixel.

namespace BRIVO::AuxPassA {

namespace {

constexpr RWTexture2D<Float4> Target{0};
constexpr RWTexture2D<Uint> PackedTarget{0};

// The weighted colors of one pixel's records, and the sum of their weights.
Float4 SumRecords(const ColorPacking& packing, const Int2& quad, const Uint& inQuad) {
    constexpr u32 MaxLinks = 32;
    constexpr f32 LocalWeight = 0.8f, LongEdgeWeight = 1.8f;
    Variable<Float4> sum(0);
    Variable<Uint> link(Heads.Load(quad));
    For(0, MaxLinks, 1, [&](const Uint&) {
        BreakIf(link == Link::None);
        const Uint2 record = Records.Load(Link::Record.Of(link));
        If(Link::PixelInQuad.Of(link) == inQuad, [&] {
            const Float weight =
                Select(Link::IsOfLongEdge.Of(link) != 0, Float(LongEdgeWeight), Float(LocalWeight));
            sum += Float4(packing.Unpack(record.Y()), 1) * weight;
        });
        link = record.X();
    });
    return sum;
}

void Resolve(const ColorPacking& packing, void (*store)(const Int2& pixel, const Float3& color)) {
    NumThreads(4, QuadsOfGroup, 1);
    const Uint item = DispatchThreadId().Y(), inQuad = GroupThreadId().X();
    ReturnIf(item >= Arguments.Load(ArgumentBuffer::ItemCount));
    const Int2 quad = QuadPosition.Unpack(Quads.Load(item));
    const Float4 sum = SumRecords(packing, quad, inQuad);
    If(sum.W() > 0, [&] { store(quad * 2 + Int2(Uint2(inQuad & 1, inQuad >> 1)), sum.Xyz() / sum.W()); });
}

void StoreKeepingAlpha(const Int2& pixel, const Float3& color) {
    Target.Store(pixel, Float4(color, Target.Load(pixel).W()));
}

void StoreAsSrgb(const Int2& pixel, const Float3& color) {
    StoreKeepingAlpha(pixel,
                      Select(color < 0.0031308f, 12.92f * color, 1.055f * Pow(color, 1 / 2.4f) - 0.055f));
}

// Alpha becomes 0.
void StorePacked(const Int2& pixel, const Float3& color) {
    const Uint3 channels = Uint3(Saturate(color) * 1023 + 0.5f) << Uint3(0, 10, 20);
    PackedTarget.Store(pixel, channels.X() | channels.Y() | channels.Z());
}

}  // namespace

void ResolveLowRange() {
    Resolve(LowRange, StoreKeepingAlpha);
}

void ResolveToSrgb() {
    Resolve(LowRange, StoreAsSrgb);
}

void ResolveWideRange() {
    Resolve(WideRange, StoreKeepingAlpha);
}

void ResolveToPackedWords() {
    Resolve(LowRange, StorePacked);
}

}  // namespace BRIVO::AuxPassA

#pragma once

#include "passes/anti_aliasing/kernels.h"
#include "tokens/shader.h"

// The data that the kernels of the anti-aliasing pass share. A quad is 2 x 2 pixels.

namespace BRIVO::AuxPassA {

using namespace tokens;

inline constexpr Texture2D<Float4> Image{0};
inline constexpr RWTexture2D<Uint> EdgeMasks{1};  // a byte for two pixels, the left one in the low half
inline constexpr RWStructuredBuffer<Uint> Candidates{2};
inline constexpr RWStructuredBuffer<Uint> Quads{3};
inline constexpr RWStructuredBuffer<Uint2> Records{4};  // the link to the quad's previous record, and a color
inline constexpr RWTexture2D<Uint> Heads{5};            // the link to each quad's newest record
inline constexpr RWByteAddressBuffer Arguments{6};

inline constexpr u32 CandidatesOfGroup = 128, QuadsOfGroup = 32;

// Some bits of a word.
struct BitField {
    u32 position;
    u32 width;

    constexpr u32 Max() const { return ~0u >> (32 - width); }
    Uint Of(const Uint& word) const { return word >> position & Max(); }
    Uint Holding(const Uint& value) const { return value << position; }
};

// The bits of a position that is packed into one word.
struct PositionFields {
    BitField x, y;

    Uint Pack(const Int2& position) const {
        return x.Holding(Uint(position.X())) | y.Holding(Uint(position.Y()));
    }
    Int2 Unpack(const Uint& word) const { return Int2(Uint2(x.Of(word), y.Of(word))); }
};
inline constexpr PositionFields CandidatePixel{{18, 14}, {0, 14}}, QuadPosition{{16, 16}, {0, 16}};

// The bits of a pixel's edge mask.
struct Side {
    static constexpr u32 Right = 1, Bottom = 2, Left = 4, Top = 8;
};
inline constexpr u32 EdgeMaskBits = 4;

struct Link {
    static constexpr BitField Record{0, 26}, IsOfLongEdge{26, 1}, PixelInQuad{30, 2};
    static constexpr u32 None = 0xFFFFFFFF;
};

// The color of a record: three half-precision numbers without their sign, cut to 11, 11 and 10 bits.
struct ColorPacking {
    f32 max;
    u32 droppedBits;  // of red and green; blue loses one more

    Uint Pack(const Float3& color) const;
    Float3 Unpack(const Uint& packed) const;
};
inline constexpr ColorPacking LowRange{1.99999988f, 3}, WideRange{64512, 4};

// The shaders, each in the file of its step.
void DetectEdges();
void BlendLowRange();
void BlendWideRange();
void ResolveLowRange();
void ResolveToSrgb();
void ResolveWideRange();
void ResolveToPackedWords();

}  // namespace BRIVO::AuxPassA

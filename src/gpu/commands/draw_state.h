#pragma once

#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"

// The commands and states that a command list sets besides the pipeline state.

namespace BRIVO {

// --- Input assembly ---

struct CmdTopology : Command<0x784B0000, 2> {
    enum : u32 { PointList = 1, LineListWithAdjacency = 9, PatchListOf1 = 0x20 };
    static constexpr Field Topology{1, 0, 6};
};

struct CmdIndexBuffer : Command<0x780A0003, 5> {
    static constexpr Field CacheControl{1, 0, 7};
    static constexpr Field IndexSize{1, 8, 2};  // log2 of its bytes
    static constexpr AddressField Address{2};
    static constexpr Field Size{4, 0, 32};
};

// What follows `CmdVertexBuffers` for each buffer.
struct VertexBufferState {
    static constexpr Field Stride{0, 0, 12}, IsNull{0, 13, 1}, ChangesAddress{0, 14, 1};
    static constexpr Field CacheControl{0, 16, 7}, Slot{0, 26, 6};
    u32 fields;
    SplitQword address;
    u32 size;
};
static_assert(sizeof(VertexBufferState) == 16);

// --- Stream output ---

struct CmdStreamOutBuffer : Command<0x79180006, 8> {
    static constexpr u32 FromMemory = 0xFFFFFFFF;  // as `Offset`: continue where the last draw stopped
    static constexpr Field HasOffsetAddress{1, 20, 1}, WritesOffset{1, 21, 1}, CacheControl{1, 22, 7};
    static constexpr Field Slot{1, 29, 2}, IsOn{1, 31, 1};
    static constexpr AddressField Address{2, 2, 47}, OffsetAddress{5, 2, 47};
    static constexpr Field LastDword{4, 0, 30}, Offset{7, 0, 32};
};

// --- Viewports and scissors: arrays of these lie in the dynamic state ---

struct ClipViewport {
    f32 scale[3]{};  // X, Y and Z, from clip space to pixels
    f32 offset[3]{};
    u32 reserved[2]{};
    struct Range {
        f32 minimum, maximum;
    };
    Range guardBandX{-1, 1}, guardBandY{-1, 1};  // in clip space
    Range x{}, y{};                              // the first and the last pixel
};
static_assert(sizeof(ClipViewport) == 64);

struct DepthRange {
    f32 minimum = 0;
    f32 maximum = 1;
};

// The first and the last pixel.
struct ScissorRectangle {
    u16 left, top, right, bottom;
};

// --- Output merger ---

struct CmdColorCalculatorPointer : Command<0x780E0000, 2> {
    static constexpr Field IsValid{1, 0, 1};
    static constexpr OffsetField State{1, 6};
};

struct ColorCalculatorState {
    u32 flags = 0;
    u32 alphaReference = 0x7F;
    std::array<f32, 4> blendFactor;
};
static_assert(sizeof(ColorCalculatorState) == 24);

// The depth of those parts of a depth buffer that its hierarchical depth marks as cleared.
struct CmdClearParameters {
    u32 header = 0x78040001;
    f32 depth = 0;
    u32 isValid = 1;
};
static_assert(sizeof(CmdClearParameters) == 12);

}  // namespace BRIVO

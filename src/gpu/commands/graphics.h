#pragma once

#include "gpu/commands/streamer.h"

// The commands of the 3D pipeline.

namespace BRIVO {

// Consecutive fields of the same width, across as many dwords as they need.
template <std::size_t Count, class Field>
constexpr std::array<Field, Count> Consecutive(Field first) {
    std::array<Field, Count> fields{};
    for (u32 i = 0, bit = first.position; i < Count; ++i, bit += first.width)
        fields[i] = {static_cast<u8>(first.dword + bit / 32), static_cast<u8>(bit % 32), first.width};
    return fields;
}

// --- Depth and stencil buffers. Sizes and counts are stored less 1, array pitches in units of 4 rows. ---

struct CmdDepthBuffer : Command<0x78050006, 8> {
    struct SurfaceType {
        enum : u32 { Texture2D = 1, Cube = 3, Null = 7 };
    };
    static constexpr Field Pitch{1, 0, 18}, Format{1, 18, 3}, HasHierarchicalDepth{1, 22, 1};
    static constexpr Field WritesStencil{1, 27, 1}, WritesDepth{1, 28, 1}, Type{1, 29, 3};
    static constexpr AddressField Address{2};
    static constexpr Field Mip{4, 0, 4}, Width{4, 4, 14}, Height{4, 18, 14};
    static constexpr Field CacheControl{5, 0, 7}, FirstSlice{5, 10, 11}, Depth{5, 21, 11};
    static constexpr Field MipTailStart{6, 26, 4}, TiledResourceMode{6, 30, 2};
    static constexpr Field ArrayPitch{7, 0, 15}, ViewExtent{7, 21, 11};

    // Binds no depth buffer. The GPU needs a valid format nevertheless.
    static constexpr CmdDepthBuffer Null() {
        constexpr u32 Float32 = 1;
        CmdDepthBuffer none;
        none.Put(Type, SurfaceType::Null);
        none.Put(Format, Float32);
        return none;
    }
};

struct CmdStencilBuffer : Command<0x78060003, 5> {
    static constexpr Field Pitch{1, 0, 17}, CacheControl{1, 22, 7}, IsEnabled{1, 31, 1};
    static constexpr AddressField Address{2};
    static constexpr Field ArrayPitch{4, 0, 15};
};

struct CmdHierDepthBuffer : Command<0x78070003, 5> {
    static constexpr Field Pitch{1, 0, 17}, CacheControl{1, 25, 7};
    static constexpr AddressField Address{2};
    static constexpr Field ArrayPitch{4, 0, 15};
};

// --- Where states lie, counted from the dynamic-state base ---

struct CmdScissorStatePointer : Command<0x780F0000, 2> {
    static constexpr OffsetField State{1, 5};
};

struct CmdClipViewportPointer : Command<0x78210000, 2> {
    static constexpr OffsetField State{1, 6};
};

struct CmdDepthRangePointer : Command<0x78230000, 2> {
    static constexpr OffsetField State{1, 5};
};

struct CmdBlendStatePointer : Command<0x78240000, 2> {
    static constexpr Field IsValid{1, 0, 1};
    static constexpr OffsetField State{1, 6};
};

// --- Rasterizer ---

// The first and the last pixel that draws can reach.
struct CmdDrawingRectangle : Command<0x79000002, 4> {
    static constexpr u32 LastPixel = 0x3FFF;  // of the largest render target
    static constexpr Field Left{1, 0, 16}, Top{1, 16, 16}, Right{2, 0, 16}, Bottom{2, 16, 16};
};

// How antialiased lines are drawn. The driver uses only one setting, so the two dwords have no finer fields.
struct CmdLineParameters : Command<0x790A0001, 3> {
    static constexpr Field First{1, 0, 32}, Second{2, 0, 32};

    constexpr CmdLineParameters() {
        Put(First, 0x54549292);
        Put(Second, 0x35359292);
    }
};

// Each queue writes it once, with a payload of 0, in its initial state.
struct Cmd784C : Command<0x784C0000, 2> {};

// Where the samples of a pixel lie, for every count of samples. Positions count from the pixel's upper left
// corner, in 16ths of a pixel, with X in the high four bits.
struct CmdSamplePattern : Command<0x791C0007, 9> {
    static constexpr std::array Of1 = Consecutive<1>(Field{8, 16, 8});
    static constexpr std::array Of2 = Consecutive<2>(Field{8, 0, 8});
    static constexpr std::array Of4 = Consecutive<4>(Field{7, 0, 8});
    static constexpr Field Of8[] = {{6, 0, 8}, {6, 8, 8}, {6, 16, 8}, {6, 24, 8},
                                    {5, 0, 8}, {5, 8, 8}, {5, 16, 8}, {5, 24, 8}};
    static constexpr std::array Of16 = Consecutive<16>(Field{1, 0, 8});

    // The standard pattern.
    constexpr CmdSamplePattern() {
        dwords = {dwords[0],  0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408,
                  0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC};
    }
    // All samples in the middle of the pixel.
    static constexpr CmdSamplePattern Centered() {
        constexpr u32 Center = 0x88;
        CmdSamplePattern pattern;
        for (const Field position : Consecutive<16 + 8 + 4 + 2 + 1>(Of16[0])) pattern.Set(position, Center);
        return pattern;
    }
};

// --- Draws ---

struct CmdVertexBuffers {  // followed by a VertexBufferState for each buffer
    static constexpr u32 Header(u32 buffers) { return 0x78080000 | (4 * buffers - 1); }
    u32 header;
};

struct CmdDrawPrimitive {
    static constexpr u32 Predicated = 0x7B000105;
    static constexpr u32 PredicatedIndirect = 0x7B000505;  // the arguments come from registers
    static constexpr u32 Sequential = 0, Indexed = 0x100;
    u32 header = 0x7B000005;
    u32 access = 0;
    u32 vertexCount = 0;
    u32 startVertex = 0;
    u32 instanceCount = 0;
    u32 startInstance = 0;
    i32 baseVertex = 0;
};
static_assert(sizeof(CmdDrawPrimitive) == 28);

// --- Commands that exist once for each stage ---

// The stages, in the order of their numbers in the GPU's commands.
enum class Stage : u32 { Vertex, Hull, Domain, Geometry, Pixel };
inline constexpr Stage Stages[] = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry, Stage::Pixel};

// Has the GPU push up to four buffers into the registers of a stage's threads.
struct CmdConstants {
    static constexpr Field CacheControl{0, 8, 7};
    static constexpr u32 Headers[] = {0x78150009, 0x78190009, 0x781A0009, 0x78160009, 0x78170009};
    static constexpr u32 Header(Stage stage) { return Headers[static_cast<u32>(stage)]; }
    u32 header;
    u16 registers[4]{};  // the length of each buffer
    SplitQword addresses[4]{};
};
static_assert(sizeof(CmdConstants) == 44);

template <u32 First>
struct StageCommand {
    static constexpr u32 Header(Stage stage) { return First + (static_cast<u32>(stage) << 16); }
    u32 header;
    u32 value;
};

struct CmdBindingTable : StageCommand<0x78260000> {
    static constexpr OffsetField Table{1, 5, 15};  // counted from the surface-state base
};

// A stage's share of the on-chip memory for the data that it passes on. Not for the pixel shader.
struct CmdStageData : StageCommand<0x78300000> {
    static constexpr Field Entries{1, 0, 16};
    static constexpr Field EntrySize{1, 16, 9};  // in units of 64 bytes, less 1
    static constexpr Field Start{1, 25, 7};      // in units of 8 KiB
};

struct CmdPushConstantSpace : StageCommand<0x79120000> {
    static constexpr Field Size{1, 0, 6}, Start{1, 16, 5};  // in KiB
};

}  // namespace BRIVO

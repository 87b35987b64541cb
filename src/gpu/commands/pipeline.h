#pragma once

#include <memory>

#include "gpu/commands/graphics.h"

// The commands that a graphics pipeline state prepares. Their defaults are those of a pipeline without the
// stage or the state object.

namespace BRIVO {

// --- Vertex fetch ---

inline constexpr u32 MaxVertexElements = 32;

// One input of the vertex shader. By default it reads no buffer and is (0, 0, 0, 1).
struct VertexElement : PackedDwords<VertexElement, 2> {
    struct Store {
        enum : u32 { Source = 1, Zero, FloatOne, IntegerOne };
    };
    static constexpr Field Offset{0, 0, 12}, Format{0, 16, 9}, IsValid{0, 25, 1}, Buffer{0, 26, 6};
    static constexpr Field Components[] = {{1, 28, 3}, {1, 24, 3}, {1, 20, 3}, {1, 16, 3}};

    constexpr VertexElement() : PackedDwords{{0x02000000, 0x22230000}} {}
};

// Only its first `Size()` bytes are part of the command.
struct CmdVertexElements {
    CmdVertexElements() { std::construct_at(elements); }

    u32 header = Header(1);
    union {  // only the first `Count()` are defined
        VertexElement elements[MaxVertexElements];
    };

    static constexpr u32 Header(u32 count) { return 0x78090000 | (2 * count - 1); }
    u32 Count() const { return ((header & 0xFF) + 1) / 2; }
    u32 Size() const { return sizeof header + Count() * sizeof(VertexElement); }
};
static_assert(sizeof(CmdVertexElements) == 260);

struct CmdVertexFetchInstancing : Command<0x78490001, 3> {
    static constexpr Field Element{1, 0, 6}, IsPerInstance{1, 8, 1}, StepRate{2, 0, 32};
};

struct CmdVertexFetch : Command<0x780C0200, 2> {
    static constexpr Field CutsStrips{0, 8, 1}, CutIndex{1, 0, 32};
};

struct CmdVertexFetchSystemValues : Command<0x784A0000, 2> {};

struct CmdVertexFetchPacking : Command<0x78550003, 5> {
    // For each element, a bit for each component that the shader reads.
    static constexpr std::array Components = Consecutive<MaxVertexElements>(Field{1, 0, 4});

    constexpr CmdVertexFetchPacking() { dwords[1] = dwords[2] = dwords[3] = dwords[4] = 0xFFFFFFFF; }
};

struct CmdVertexFetchStatistics {
    static constexpr u32 On = 0x680B0001;
    static constexpr u32 Off = 0x680B0000;
    u32 header = On;
};

// --- Shader stages ---
// In the commands of all stages, the addresses of kernels and scratch memory count from the instruction base.
// A thread has 1 KiB << `ScratchCode` of scratch memory; `Threads` is the largest number of threads, less 1.

struct CmdVertexShader : Command<0x78100007, 9> {
    static constexpr AddressField Kernels[] = {{1, 6}};
    static constexpr Field ScratchCode{4, 0, 4}, ScratchHigh{5, 0, 32};
    static constexpr OffsetField Scratch{4, 10};
    static constexpr Field IsOn{7, 0, 1}, Threads{7, 23, 9};

    constexpr CmdVertexShader() { dwords[6] = 0x00000800, dwords[8] = 0x00010000; }
};

struct CmdHullShader : Command<0x781B0007, 9> {
    static constexpr Field Threads{2, 8, 9}, IsOn{2, 31, 1};
    static constexpr AddressField Kernels[] = {{3, 6}};
    static constexpr Field ScratchCode{5, 0, 4}, ScratchHigh{6, 0, 32};
    static constexpr OffsetField Scratch{5, 10};

    constexpr CmdHullShader() { dwords[2] = 0x20000000, dwords[7] = 0x00000800; }
};

struct CmdTessellator : Command<0x781C0002, 4> {
    static constexpr Field IsOn{1, 0, 1};
    static constexpr Field LargestOddFactor{2, 0, 32}, LargestEvenFactor{3, 0, 32};  // floats

    constexpr CmdTessellator() {
        Put(LargestOddFactor, std::bit_cast<u32>(63.0f));
        Put(LargestEvenFactor, std::bit_cast<u32>(64.0f));
    }
};

struct CmdDomainShader : Command<0x781D0009, 11> {
    static constexpr AddressField Kernels[] = {{1, 6}, {9, 6}};
    static constexpr Field ScratchCode{4, 0, 4}, ScratchHigh{5, 0, 32};
    static constexpr OffsetField Scratch{4, 10};
    static constexpr Field IsOn{7, 0, 1}, IsCacheOff{7, 1, 1}, DispatchMode{7, 3, 2}, Threads{7, 21, 9};
    static constexpr u32 BothKernels = 2;  // as `DispatchMode`

    constexpr CmdDomainShader() { dwords[6] = 0x00000800, dwords[7] = 0x00000400; }
};

struct CmdGeometryShader : Command<0x78110008, 10> {
    static constexpr AddressField Kernels[] = {{1, 6}};
    static constexpr Field ScratchCode{4, 0, 4}, ScratchHigh{5, 0, 32};
    static constexpr OffsetField Scratch{4, 10};
    static constexpr Field IsOn{7, 0, 1}, Threads{8, 0, 9};

    constexpr CmdGeometryShader() { dwords[6] = 0x00020000, dwords[7] = 0x00000408; }
};

struct CmdStreamOut : Command<0x781E0003, 5> {
    static constexpr Field CountsPrimitives{1, 25, 1}, RasterizedStream{1, 27, 2};
    static constexpr Field RasterizesNothing{1, 30, 1}, IsOn{1, 31, 1};
    // For each stream: how many pairs of registers it reads, less 1, and from which pair on.
    static constexpr Field ReadLengths[] = {{2, 0, 5}, {2, 8, 5}, {2, 16, 5}, {2, 24, 5}};
    static constexpr Field ReadOffsets[] = {{2, 5, 1}, {2, 13, 1}, {2, 21, 1}, {2, 29, 1}};
    static constexpr Field Strides[] = {{3, 0, 12}, {3, 16, 12}, {4, 0, 12}, {4, 16, 12}};  // of each buffer

    constexpr CmdStreamOut() { Put(CountsPrimitives, 1); }
};

// Followed by two dwords for each row: one declaration of 16 bits for each of the four streams.
struct CmdStreamOutDecls : Command<0x79170001, 3> {
    static constexpr u32 MaxRows = 128;
    static constexpr Field Length{0, 0, 9};  // one bit wider than in other commands
    static constexpr Field Buffers[] = {{1, 0, 4}, {1, 4, 4}, {1, 8, 4}, {1, 12, 4}};  // of each stream
    static constexpr Field Counts[] = {{2, 0, 8}, {2, 8, 8}, {2, 16, 8}, {2, 24, 8}};

    struct Declaration : PackedDwords<Declaration, 1> {
        static constexpr Field Components{0, 0, 4}, Register{0, 4, 6}, IsGap{0, 11, 1}, Buffer{0, 12, 2};
    };
};

// If only one width is enabled, it is that of kernel 0. Otherwise kernels 0, 1 and 2 have 8, 32 and 16 lanes.
struct CmdPixelShader : Command<0x7820000A, 12> {
    static constexpr AddressField Kernels[] = {{1, 6}, {8, 6}, {10, 6}};
    static constexpr Field ScratchCode{4, 0, 4};
    static constexpr OffsetField Scratch{4, 10};
    static constexpr Field Runs8Wide{6, 0, 1}, Runs16Wide{6, 1, 1}, Runs32Wide{6, 2, 1};
    static constexpr Field ReadsPushConstants{6, 11, 1}, Threads{6, 23, 9};
    static constexpr Field IsSingleFlow{3, 31, 1}, ResolveType{6, 6, 2}, FastClears{6, 8, 1};
    static constexpr Field GrfStart{7, 16, 7};  // the first register of a thread's payload

    constexpr CmdPixelShader() { dwords[3] = 0x04000000, dwords[6] = 0x00800002; }
};

struct CmdPixelShaderExtra : Command<0x784F0000, 2> {
    static constexpr Field AccessesViews{1, 2, 1}, ComputesStencil{1, 5, 1}, ReadsAttributes{1, 8, 1};
    static constexpr Field ComputedDepth{1, 26, 2}, KillsPixels{1, 28, 1}, WritesCoverage{1, 29, 1};
    static constexpr Field WritesNoTarget{1, 30, 1}, IsOn{1, 31, 1};
};

struct CmdPixelWindow : Command<0x78140000, 2> {
    static constexpr Field ForcesKill{1, 0, 1}, ForcedDispatch{1, 19, 2}, EarlyDepthStencil{1, 21, 2};
    static constexpr Field CountsPixels{1, 31, 1};

    constexpr CmdPixelWindow() { dwords[1] = 0x80000280; }
};

// The vertex attributes that the pixel shader receives.
struct CmdAttributeSetup : Command<0x781F0004, 6> {
    static constexpr Field Attributes{1, 22, 6};
    static constexpr Field FlatAttributes{3, 0, 32};  // a bit for each that is not interpolated

    constexpr CmdAttributeSetup() { dwords[1] = 0x00000820, dwords[4] = dwords[5] = 0xFFFFFFFF; }
};

struct CmdAttributeSwizzle : Command<0x78510009, 11> {
    static constexpr std::array Sources = Consecutive<16>(Field{1, 0, 16});  // of each attribute
};

// --- Rasterizer ---

struct CmdClip : Command<0x78120002, 4> {
    static constexpr Field CountsPrimitives{1, 10, 1};
    static constexpr Field InterpolatesLinearly{2, 8, 1}, TestsGuardBand{2, 26, 1}, TestsViewport{2, 28, 1},
        IsOn{2, 31, 1};
    static constexpr Field LastViewport{3, 0, 4}, IgnoresArrayIndex{3, 5, 1};

    constexpr CmdClip() { dwords[1] = 0x00040000, dwords[2] = 0x40000001, dwords[3] = 0x0003FFE0; }
};

struct CmdRaster : Command<0x78500003, 5> {
    static constexpr Field ClipsNear{1, 0, 1}, Scissors{1, 1, 1}, AntialiasesLines{1, 2, 1};
    static constexpr Field BackFillMode{1, 3, 2}, FrontFillMode{1, 5, 2}, DepthBiasModes{1, 7, 3};
    static constexpr Field Multisamples{1, 12, 1}, CullMode{1, 16, 2};
    static constexpr Field ForcedSamples{1, 18, 3};  // 0: none; else 1 + log2 of their number
    static constexpr Field FrontIsCounterClockwise{1, 21, 1}, FollowsDirect3D{1, 23, 1};
    static constexpr Field IsConservative{1, 24, 1}, ClipsFar{1, 26, 1};
    static constexpr Field DepthBias{2, 0, 32}, SlopeScaledDepthBias{3, 0, 32}, DepthBiasClamp{4, 0, 32};

    constexpr CmdRaster() { dwords[1] = 0x00210000; }
};

struct CmdTriangleSetup : Command<0x78130002, 4> {
    static constexpr Field TransformsToViewport{1, 1, 1}, CountsPrimitives{1, 10, 1};
    static constexpr Field LineWidth{1, 12, 18};  // in 128ths of a pixel

    constexpr CmdTriangleSetup() { dwords[2] = 0x00020000, dwords[3] = 0x02004808; }
};

struct CmdMultisample : Command<0x780D0000, 2> {
    static constexpr Field Samples{1, 1, 3};  // log2 of their number
};

struct CmdSampleMask : Command<0x78180000, 2> {
    static constexpr Field Mask{1, 0, 16};
};

// --- Output merger ---

// How one render target is blended.
struct TargetBlend : PackedDwords<TargetBlend, 2> {
    struct Factor {
        enum : u32 { One = 0x01, SecondSourceColor = 0x09, Zero = 0x11, InverseSecondSourceColor = 0x19 };
    };
    static constexpr Field KeepsBlue{0, 0, 1}, KeepsGreen{0, 1, 1}, KeepsRed{0, 2, 1}, KeepsAlpha{0, 3, 1};
    static constexpr Field KeptChannels{0, 0, 4};
    static constexpr Field AlphaOperation{0, 5, 3}, DestinationAlpha{0, 8, 5}, SourceAlpha{0, 13, 5};
    static constexpr Field Operation{0, 18, 3}, Destination{0, 21, 5}, Source{0, 26, 5}, Blends{0, 31, 1};
    static constexpr Field ClampsAfter{1, 0, 1}, ClampsBefore{1, 1, 1}, ClampRange{1, 2, 2};
    static constexpr u32 RangeOfFormat = 2;  // for ClampRange
    static constexpr Field LogicOperation{1, 27, 4}, HasLogicOperation{1, 31, 1};
};

// What `CmdBlendStatePointer` points at.
struct BlendStateBlock {
    struct Common : PackedDwords<Common, 1> {
        static constexpr Field TestsAlpha{0, 27, 1}, HasOwnAlphaFactors{0, 30, 1}, AlphaToCoverage{0, 31, 1};
    } common;
    TargetBlend targets[8];
};
static_assert(sizeof(BlendStateBlock) == 68);

// Repeats how the first render target is blended.
struct CmdPixelBlend : Command<0x784D0000, 2> {
    static constexpr Field HasOwnAlphaFactors{1, 7, 1};
    static constexpr Field Destination{1, 9, 5}, Source{1, 14, 5}, DestinationAlpha{1, 19, 5};
    static constexpr Field SourceAlpha{1, 24, 5};
    static constexpr Field Blends{1, 29, 1}, WritesTarget{1, 30, 1}, AlphaToCoverage{1, 31, 1};

    constexpr CmdPixelBlend() { dwords[1] = 0x01084280; }
};

struct CmdDepthStencil : Command<0x784E0002, 4> {
    struct Function {
        enum : u32 { Always, Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual };
    };
    struct Face {
        Field function, fail, depthFail, pass;
    };
    static constexpr Field WritesDepth{1, 0, 1}, TestsDepth{1, 1, 1}, DepthFunction{1, 5, 3};
    static constexpr Field WritesStencil{1, 2, 1}, TestsStencil{1, 3, 1}, IsTwoSided{1, 4, 1};
    static constexpr Face Front{{1, 8, 3}, {1, 29, 3}, {1, 26, 3}, {1, 23, 3}};
    static constexpr Face Back{{1, 20, 3}, {1, 17, 3}, {1, 14, 3}, {1, 11, 3}};
    static constexpr Field BackWriteMask{2, 0, 8}, BackReadMask{2, 8, 8};
    static constexpr Field FrontWriteMask{2, 16, 8}, FrontReadMask{2, 24, 8};
    static constexpr Field BackReference{3, 0, 8}, FrontReference{3, 8, 8};
};

}  // namespace BRIVO

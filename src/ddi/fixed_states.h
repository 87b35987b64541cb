#pragma once

#include <cstddef>

#include "ddi/format.h"
#include "ddi/library_reference.h"

// The runtime's descriptions of blending, rasterisation and depth and stencil tests, in their newest form.
// Older forms lack the last fields.

namespace ddi {

inline constexpr u32 MaxRenderTargets = 8;

struct Blend {
    enum : u32 {
        Zero = 1,
        One,
        SourceColor,
        InverseSourceColor,
        SourceAlpha,
        InverseSourceAlpha,
        DestinationAlpha,
        InverseDestinationAlpha,
        DestinationColor,
        InverseDestinationColor,
        SourceAlphaSaturate,
        BlendFactor = 14,
        InverseBlendFactor,
        SecondSourceColor,
        InverseSecondSourceColor,
        SecondSourceAlpha,
        InverseSecondSourceAlpha,
        AlphaFactor,
        InverseAlphaFactor,
    };
};
struct BlendOperation {
    enum : u32 { Add = 1, Subtract, ReverseSubtract, Minimum, Maximum };
};
// Bits of a write mask.
struct ColorChannel {
    enum : u8 { Red = 1, Green = 2, Blue = 4, Alpha = 8, Colors = 7, All = 15 };
};
struct FillMode {
    enum : u32 { Wireframe = 2, Solid };
};
struct CullMode {
    enum : u32 { None = 1, Front, Back };
};
struct Comparison {
    enum : u32 { Never = 1, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };
};
struct StencilOperation {
    enum : u32 {
        Keep = 1,
        Zero,
        Replace,
        IncrementSaturate,
        DecrementSaturate,
        Invert,
        Increment,
        Decrement
    };
};

struct TargetBlendDescription {
    u32 blendEnable;
    u32 logicOpEnable;
    u32 source;
    u32 destination;
    u32 operation;
    u32 sourceAlpha;
    u32 destinationAlpha;
    u32 alphaOperation;
    u32 logicOperation;
    u8 writeMask;
};

struct BlendDescription {
    u32 alphaToCoverage;
    u32 independentBlend;
    TargetBlendDescription targets[MaxRenderTargets];
    LibraryReference library;

    // Without independent blending the first description holds for all render targets.
    const TargetBlendDescription& Of(u32 target) const { return targets[independentBlend != 0 ? target : 0]; }
};
static_assert(sizeof(BlendDescription) == 344);

struct RasterizerDescription {
    u32 fillMode;
    u32 cullMode;
    u32 frontCounterClockwise;
    i32 depthBias;
    f32 depthBiasClamp;
    f32 slopeScaledDepthBias;
    u32 depthClip;
    u32 scissor;
    u32 multisample;
    u32 antialiasedLines;
    u32 forcedSampleCount;
    u32 conservative;
    LibraryReference library;
};
static_assert(sizeof(RasterizerDescription) == 64);

struct StencilFaceDescription {
    u32 failOperation;
    u32 depthFailOperation;
    u32 passOperation;
    u32 function;
};

struct DepthStencilDescription {
    static constexpr u32 WriteAll = 1;  // of `depthWriteMask`
    u32 depthEnable;
    u32 depthWriteMask;
    u32 depthFunction;
    u32 stencilEnable;
    u32 frontFaceEnable;
    u32 backFaceEnable;
    u8 stencilReadMask;
    u8 stencilWriteMask;
    StencilFaceDescription front;  // 28
    StencilFaceDescription back;
    LibraryReference library;
    u32 depthBoundsTest;
};
static_assert(sizeof(DepthStencilDescription) == 88 && offsetof(DepthStencilDescription, front) == 28);

// The size of these descriptions in older interfaces.
inline constexpr std::size_t OldestBlendBytes = 328, OldestRasterizerBytes = 48;
inline constexpr std::size_t OldestDepthStencilBytes = 60, OlderDepthStencilBytes = 80;

// Where one input of a vertex shader comes from.
struct InputElement {
    static constexpr u32 PerInstance = 1;  // of `classification`
    u32 slot;                              // of a vertex buffer
    u32 offset;
    Format format;
    u32 classification;
    u32 stepRate;
    u32 inputRegister;
};
static_assert(sizeof(InputElement) == 24);

struct CreateElementLayoutArguments {
    const InputElement* elements;
    u32 count;
    LibraryReference library;  // from interface 10 on
};

}  // namespace ddi

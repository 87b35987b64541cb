#pragma once

#include <cstddef>

#include "base/types.h"

// The programs that the shader-compiler module makes. The driver keeps them in shader caches, and completes
// copies of their GPU commands. What a program points at belongs to it. Bytes with names such as `isValid`
// are true for any value but 0.

namespace siblings {

template <class T, class Count = u32>
struct [[gnu::packed]] Array {
    T* data;
    Count count;
};

using Kernel = Array<const u8>;

// A constant that the program finds through its root arguments. If the constant has this value, a variant of
// the program may be faster. With `anyValue`, no value is given.
struct [[gnu::packed]] ProgramConstantEntry {
    static constexpr u32 Table = 0;
    static constexpr u32 Constants = 1;
    static constexpr u32 ConstantBuffer = 2;
    u32 kind;
    u32 rootSignatureBufferOffsetInBytes;
    u32 constantBufferOffsetInBytes;
    u32 tableOffsetInBytes;
    u8 anyValue;
    u32 value;
    u16 instrCount;
    u16 branchCount;
    u16 loopCount;
    u16 samplerCount;
    u16 bufferAccessCount;
    u16 extendedMath;
    u16 selectCount;
    u32 weight;
};
static_assert(sizeof(ProgramConstantEntry) == 39);

// A place in the program's driver constants.
struct [[gnu::packed]] ProgramAuxEntry {
    u32 offset;
    u32 words[2];
};
static_assert(sizeof(ProgramAuxEntry) == 12);

// A value that the driver writes into the program's constants, at the place of one `ProgramAuxEntry`.
struct DriverConstant {
    u8 isUsed;
    u8 entry;
};

// A constant buffer that the GPU fetches through a 64-bit address among the root arguments.
struct [[gnu::packed]] RootConstantBuffer {
    u16 rootOffset;
    u32 offset;
    u16 registers;  // its length in units of 32 bytes; 0 if the program has no such buffer
};

// The start of all programs. For stages with a share of the URB, a UrbPacket comes before it.
struct [[gnu::packed]] ProgramHead {
    // Scratch memory of each thread.
    u32 scratchBytes;
    u32 word4;
    u32 word8;
    Array<const ProgramConstantEntry> constants;  // 12
    Array<const void> gap24[3];
    // The array index selects the slice of the render targets.
    u8 writesArrayIndex;  // 60
    u8 writesViewportIndex;
    u8 usesViewIndex;
    u8 gap63[9];
    // Only compute programs have one.
    u64 programKey;  // 72
    u8 gap80[32];
    u32 word112;
    u32 bindingCount;  // 116
    u8 gap120;
    // 0 when the module holds no memory for the program.
    u64 moduleProgram;  // 121
};
static_assert(sizeof(ProgramHead) == 129 && offsetof(ProgramHead, constants) == 12 &&
              offsetof(ProgramHead, programKey) == 72 && offsetof(ProgramHead, moduleProgram) == 121);

// The stage's share of the unified return buffer (URB), as a GPU command.
struct [[gnu::packed]] UrbPacket {
    u32 header;
    u32 allocation;
};

// What all programs have after their kernels.
struct [[gnu::packed]] ProgramTail {
    Array<const ProgramAuxEntry> auxEntries;
    // The size of the program's driver constants, in units of 32 bytes.
    u32 driverConstantSlots;  // 12
    DriverConstant heapBase;  // 16
    DriverConstant addressA;
    DriverConstant addressB;
    DriverConstant addressC;
    DriverConstant valueD;
    // Constants that only one stage reads: the stencil reference in pixel programs, view instancing in vertex
    // programs.
    DriverConstant stageConstants[3];
    u8 gap32[5];
    u8 hasStateHeader;  // 37
    u8 gap38[9];
    Array<const u8, u64> data;  // 47
    u8 gap63[9];
    u32 dispatchMode;  // 72
    RootConstantBuffer rootConstantBuffers[2];
    // Whether a hull or geometry program reads its constants through its binding table.
    u8 readsThroughBindingTable;
    static constexpr u32 SwapsGroupCounts = 2;  // as `dispatchMode`: of X and Y
};
static_assert(sizeof(ProgramTail) == 93 && offsetof(ProgramTail, hasStateHeader) == 37 &&
              offsetof(ProgramTail, data) == 47 && offsetof(ProgramTail, dispatchMode) == 72);

// What neighboring stages of a pipeline need to know about each other.
struct [[gnu::packed]] StageLinkage {
    u8 isValid;
    u8 areas[2][128];
    u8 count;  // 257
    u32 word;
};
static_assert(sizeof(StageLinkage) == 262);

struct [[gnu::packed]] GeometryLinkage {
    StageLinkage stage;
    u8 flag;  // 262
};

struct [[gnu::packed]] PixelLinkage {
    u8 isValid;
    u8 area[128];
    u8 count;  // 129
    u32 word;
};
static_assert(sizeof(PixelLinkage) == 134);

struct [[gnu::packed]] CompiledVsProgram {
    UrbPacket urb;
    ProgramHead head;        // 8
    u32 vertexShader[9];     // 137
    u32 generatedValues[2];  // 173
    Kernel kernels[1];       // 181
    // In units of 32 bytes.
    u32 entrySize;  // 193
    // A bit for each vertex element that the program reads.
    u32 usedElements;       // 197
    u8 componentMasks[32];  // 201
    // Whether draws with purely additive blending may run in any order.
    u8 allowsAnyOrder;  // 233
    u8 gap234[18];
    ProgramTail tail;  // 252
    u8 gap345[9];
    u32 mode;  // 354
    u8 gap358[32];
    u8 isLinked;        // 390
    u8 hasExtraHeader;  // 391
    u8 gap392[6];
};
static_assert(sizeof(CompiledVsProgram) == 398 && offsetof(CompiledVsProgram, kernels) == 181 &&
              offsetof(CompiledVsProgram, tail) == 252 && offsetof(CompiledVsProgram, mode) == 354 &&
              offsetof(CompiledVsProgram, isLinked) == 390);

struct [[gnu::packed]] CompiledHsProgram {
    UrbPacket urb;
    ProgramHead head;    // 8
    u32 hullShader[9];   // 137
    u32 tessellator[4];  // 173
    Kernel kernels[1];   // 189
    // In units of 32 bytes.
    u32 entrySize;  // 201
    u8 gap205[49];
    ProgramTail tail;      // 254
    StageLinkage linkage;  // 347
};
static_assert(sizeof(CompiledHsProgram) == 609 && offsetof(CompiledHsProgram, kernels) == 189 &&
              offsetof(CompiledHsProgram, tail) == 254 && offsetof(CompiledHsProgram, linkage) == 347);

struct [[gnu::packed]] CompiledDsProgram {
    UrbPacket urb;
    ProgramHead head;      // 8
    u32 domainShader[11];  // 137
    Kernel kernels[2];     // 181
    // In units of 32 bytes.
    u32 entrySize;  // 205
    u8 gap209[50];
    ProgramTail tail;  // 259
    u8 gap352[24];
    StageLinkage linkage;  // 376
    u8 hasExtraHeader;     // 638
    u8 gap639;
};
static_assert(sizeof(CompiledDsProgram) == 640 && offsetof(CompiledDsProgram, kernels) == 181 &&
              offsetof(CompiledDsProgram, tail) == 259 && offsetof(CompiledDsProgram, linkage) == 376 &&
              offsetof(CompiledDsProgram, hasExtraHeader) == 638);

struct [[gnu::packed]] CompiledGsProgram {
    UrbPacket urb;
    ProgramHead head;                   // 8
    u32 geometryShader[10];             // 137
    u32 streamOutput[5];                // 177
    u32 streamOutputDeclarations[259];  // 197
    Kernel kernels[1];                  // 1233
    // In units of 64 bytes.
    u32 entrySize;  // 1245
    u8 gap1249[2];
    u8 hasStreamOutput;     // 1251
    u32 streamOutputCount;  // 1252
    u8 gap1256[50];
    ProgramTail tail;         // 1306
    GeometryLinkage linkage;  // 1399
    u8 hasExtraHeader;        // 1662
    u8 gap1663;
};
static_assert(sizeof(CompiledGsProgram) == 1664 && offsetof(CompiledGsProgram, kernels) == 1233 &&
              offsetof(CompiledGsProgram, hasStreamOutput) == 1251 &&
              offsetof(CompiledGsProgram, tail) == 1306 && offsetof(CompiledGsProgram, linkage) == 1399 &&
              offsetof(CompiledGsProgram, hasExtraHeader) == 1662);

struct [[gnu::packed]] CompiledPsProgram {
    ProgramHead head;
    u32 pixelShader[12];         // 129
    u32 pixelExtra[2];           // 177
    u32 pixelSetup[2];           // 185
    u32 setupBackend[6];         // 193
    Kernel kernels[3];           // 217
    u8 usesLinearInterpolation;  // 253
    // The upper four blend entries are copies of the lower four, with blending off.
    u8 mirrorsTargets;
    u8 replacesDestinationFactor;
    u8 strictDepthTest;
    u8 gap257[49];
    ProgramTail tail;  // 306
    u8 gap399[57];
    PixelLinkage linkage;  // 456
    u8 gap590[2];
};
static_assert(sizeof(CompiledPsProgram) == 592 && offsetof(CompiledPsProgram, kernels) == 217 &&
              offsetof(CompiledPsProgram, tail) == 306 && offsetof(CompiledPsProgram, linkage) == 456);

struct [[gnu::packed]] CompiledCsProgram {
    ProgramHead head;
    u32 interfaceDescriptor[8];        // 129
    u32 frontEnd[9];                   // 161
    u32 walker[15];                    // 197
    Kernel kernels[1];                 // 257
    Array<const u8> defaultConstants;  // 269
    // Root arguments, driver constants and default constants.
    u32 constantBytes;  // 281
    u8 gap285[5];
    ProgramTail tail;  // 290
};
static_assert(sizeof(CompiledCsProgram) == 383 && offsetof(CompiledCsProgram, kernels) == 257 &&
              offsetof(CompiledCsProgram, constantBytes) == 281 && offsetof(CompiledCsProgram, tail) == 290);

// A compute program in the form that dispatches use.
struct [[gnu::packed]] KernelBinaryRecord {
    CompiledCsProgram program;
    u8 gap383[16];
    u64 instrumentationContext;  // 399
    u8 gap407;
    // Only kernels from the OpenCL interface have them.
    Array<const u8> patchTokens;  // 408
};
static_assert(sizeof(KernelBinaryRecord) == 420 &&
              offsetof(KernelBinaryRecord, instrumentationContext) == 399 &&
              offsetof(KernelBinaryRecord, patchTokens) == 408);

struct [[gnu::packed]] CompiledAsProgram {
    ProgramHead head;
    Kernel kernels[1];  // 129
    ProgramTail tail;   // 141
    u8 gap234[10];
};
static_assert(sizeof(CompiledAsProgram) == 244 && offsetof(CompiledAsProgram, tail) == 141);

struct [[gnu::packed]] CompiledMsProgram {
    ProgramHead head;
    Kernel kernels[1];  // 129
    u8 gap141;
    ProgramTail tail;  // 142
    u8 gap235[28];
};
static_assert(sizeof(CompiledMsProgram) == 263 && offsetof(CompiledMsProgram, tail) == 142);

// What the stages before a geometry shader pass on. It contains no pointers.
struct [[gnu::packed]] CompiledPreGsLinkProgram {
    u8 isValidA;
    u8 isValidB;
    u8 areaA[512];
    u8 areaB[128];
};
static_assert(sizeof(CompiledPreGsLinkProgram) == 642);

// All programs of a graphics pipeline.
struct [[gnu::packed]] PipelineStageDescs {
    u8 gap0[8];
    CompiledVsProgram vertex;         // 8
    CompiledHsProgram hull;           // 406
    CompiledDsProgram domain;         // 1015
    CompiledGsProgram geometry;       // 1655
    CompiledPsProgram pixel;          // 3319
    CompiledAsProgram amplification;  // 3911
    CompiledMsProgram mesh;           // 4155
    u8 gap4418[621];
    f32 scale = 1;  // 5039
    u8 gap5043[11];
    Array<const void> lists[20];  // 5054
    u8 gap5294[4];
};
static_assert(sizeof(PipelineStageDescs) == 5298 && offsetof(PipelineStageDescs, pixel) == 3319 &&
              offsetof(PipelineStageDescs, mesh) == 4155 && offsetof(PipelineStageDescs, scale) == 5039 &&
              offsetof(PipelineStageDescs, lists) == 5054);

// How the arguments of a root signature lie in memory.
struct [[gnu::packed]] SignatureProgram {
    u64 gap0;
    // 64 bits each, unaligned.
    const u8* parameterOffsets;  // 8
    u64 gap16[2];
    u64 parameterOffsetBytes;  // 32
    u64 gap40;
    // Vertex, hull, domain, geometry, pixel.
    u64 stageKeys[5];  // 48
    u64 gap88;
    u64 argumentBytes;  // 96
    // Whether `parameterOffsets` has one element more than the root signature has parameters.
    u8 hasExtraOffset;
};
static_assert(sizeof(SignatureProgram) == 105 && offsetof(SignatureProgram, stageKeys) == 48 &&
              offsetof(SignatureProgram, hasExtraOffset) == 104);

}  // namespace siblings

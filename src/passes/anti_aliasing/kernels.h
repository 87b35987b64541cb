#pragma once

#include <span>

#include "base/types.h"

// The kernels of the anti-aliasing pass. For each image they run in this order:
//
//     DetectEdges     finds the edges, and lists the pixels where two of them meet: the candidates
//     BuildArguments  (2 x 1 groups) writes the dispatch arguments of the next kernel
//     Blend...        records new colors for the candidates and for the long edges that have a step there
//     BuildArguments  (1 x 2 groups) writes the arguments of Resolve..., and resets the counters
//     Resolve...      writes the average of the records of each pixel
//
//     t0, u0  the image                   u3  the quads that have records    u5  each quad's newest record
//     u1      the edges of each pixel     u4  the records                    u6  the argument buffer
//     u2      the candidates

namespace BRIVO::AuxPassA {

enum class Kernel : u32 {
    DetectEdges,
    BlendLowRange,
    BlendWideRange,
    ResolveLowRange,
    ResolveToSrgb,
    ResolveWideRange,
    ResolveToPackedWords,  // 10:10:10:2 through a view of 32-bit integers
    BuildArguments,
};
inline constexpr u32 KernelCount = 8;

// The side of the square that a group of `DetectEdges` covers, in pixels.
inline constexpr u32 DetectedSide = 28;

// Offsets in the argument buffer, in bytes. The buffer is zeroed before the first pass.
struct ArgumentBuffer {
    static constexpr u32 Groups = 0;      // the group counts of the next dispatch: x, y, z
    static constexpr u32 ItemCount = 12;  // the length of the list that the next dispatch works on
    static constexpr u32 CandidateCounter = 16;
    static constexpr u32 QuadCounter = 32;
    static constexpr u32 RecordCounter = 48;
    static constexpr u32 Size = 64;
};

// The kernel's token stream.
std::span<const u32> CodeOf(Kernel kernel);

}  // namespace BRIVO::AuxPassA

#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "sim/gpu/memory.h"

// All that a draw of an application works with, read from GPU memory when the draw runs. Where a command only
// points to something, here is the thing itself: two draws that do the same have equal inputs.

namespace sim {

struct Draw;

struct StageInputs {
    using KernelStart = std::array<u8, 32>;
    std::vector<KernelStart> kernels;          // those that run; none while the stage is off
    std::array<std::vector<u8>, 4> constants;  // pushed, or behind the stage's binding table

    bool operator==(const StageInputs&) const = default;
};

// All 0 for one that is not bound.
struct BoundBuffer {
    u64 address = 0;
    u64 size = 0;
    u64 stride = 0;  // of a vertex or an index; where a stream-output buffer keeps its filled size

    bool operator==(const BoundBuffer&) const = default;
};

struct FetchedElement {
    std::array<u32, 2> words;
    std::optional<u32> slot;  // none: it consists of constants
    BoundBuffer buffer;
    std::optional<u32> instanceStep;

    bool operator==(const FetchedElement&) const = default;
};

struct DrawInputs {
    enum Stage { Vertex, Hull, Domain, Geometry, Pixel };
    using SurfaceState = std::array<u32, 16>;

    std::array<StageInputs, 5> stages;
    u64 viewHeap = 0;
    u32 topology = 0;
    BoundBuffer indices;  // of an indexed draw
    std::vector<FetchedElement> elements;
    std::array<BoundBuffer, 4> streamOutput;

    std::array<std::array<f32, 16>, 16> viewports;
    std::array<std::array<f32, 2>, 16> depthRanges;
    std::array<std::array<u16, 4>, 16> scissors;  // the first and the last pixel

    std::array<SurfaceState, 8> targets;
    u64 depthAddress = 0;
    std::array<u32, 17> blendTable;
    std::array<f32, 4> blendFactor;
    u32 stencilReference = 0;

    // Where its kernels lie, and what their threads spill to: address and size.
    std::vector<u64> kernelAddresses;
    std::vector<std::pair<u64, u64>> scratch;

    // The commands that point to nothing of a command list, by name.
    std::map<std::string, std::vector<u32>> commands;
};

// Throws GpuFault where the state is incomplete or contradicts itself.
DrawInputs ReadDrawInputs(class GpuMemory& memory, const Draw& draw);

// The names of the numbers and inputs in which two draws differ; none when they do the same.
std::vector<std::string> Differences(const Draw& first, const Draw& second);

}  // namespace sim

#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "sim/gpu/memory.h"

// What a draw of an application uses, read from GPU memory when the draw runs. If a command points to state
// or constants, the inputs have the data itself, so that two draws that do the same have equal inputs.

namespace sim {

struct Draw;

struct StageInputs {
    using KernelStart = std::array<u8, 32>;
    std::vector<KernelStart> kernels;          // those that run; none while the stage is off
    std::array<std::vector<u8>, 4> constants;  // pushed, or bound through the stage's binding table

    bool operator==(const StageInputs&) const = default;
};

// All 0 if the buffer is not bound.
struct BoundBuffer {
    u64 address = 0;
    u64 size = 0;
    u64 stride = 0;  // of a vertex or an index; for stream output, the address of the filled size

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

    // The addresses of the kernels, and their scratch memory: address and size.
    std::vector<u64> kernelAddresses;
    std::vector<std::pair<u64, u64>> scratch;

    // The commands that contain no pointer into a command list's memory, by name.
    std::map<std::string, std::vector<u32>> commands;
};

// Throws GpuFault if the state is incomplete or contradicts itself.
DrawInputs ReadDrawInputs(class GpuMemory& memory, const Draw& draw);

// Returns the names of the inputs in which two draws differ. "numbers" stands for the arguments of the draw
// calls. Empty if the draws do the same.
std::vector<std::string> Differences(const Draw& first, const Draw& second);

}  // namespace sim

#include "sim/gpu/vertex_fetch.h"

#include <algorithm>

#include "sim/gpu/draw_inputs.h"

namespace sim {

namespace {

// Reads nothing past the end of the buffer.
std::vector<u8> Fetch(GpuMemory& memory, const BoundBuffer& buffer, u64 first, u64 count) {
    constexpr u64 MinBytes = 4;
    const u64 start = std::min(first * buffer.stride, buffer.size),
              size = std::min(std::max(count * buffer.stride, MinBytes), buffer.size - start);
    std::vector<u8> bytes(size);
    if (size != 0) memory.Read(buffer.address + start, bytes.data(), size);
    return bytes;
}

std::vector<u32> FetchIndices(GpuMemory& memory, const BoundBuffer& indices, u64 first, u64 count) {
    const std::vector<u8> bytes = Fetch(memory, indices, first, count);
    std::vector<u32> numbers(bytes.size() / indices.stride);
    for (u64 i = 0; i < numbers.size(); ++i)
        std::memcpy(&numbers[i], &bytes[i * indices.stride], indices.stride);
    return numbers;
}

}  // namespace

void FetchVertices(GpuMemory& memory, const Draw& draw) {
    GpuMemory& cache = memory.Through(Cache::VertexFetch);
    const DrawInputs& inputs = *draw.inputs;
    std::vector<u32> indices;
    if (draw.isIndexed && inputs.indices.size != 0)
        indices = FetchIndices(cache, inputs.indices, draw.startVertex, draw.vertexCount);
    for (const FetchedElement& element : inputs.elements) {
        if (element.instanceStep) {
            const u64 step = std::max(*element.instanceStep, 1u);
            Fetch(cache, element.buffer, draw.startInstance, (draw.instanceCount + step - 1) / step);
        } else if (!draw.isIndexed) {
            Fetch(cache, element.buffer, draw.startVertex, draw.vertexCount);
        } else {
            for (const u32 index : indices) Fetch(cache, element.buffer, index + draw.baseVertex, 1);
        }
    }
}

}  // namespace sim

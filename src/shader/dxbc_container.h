#pragma once

#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

// Reads shader containers that an application passes to the driver itself. The runtime has not checked them,
// so nothing in them is trusted.

namespace BRIVO {

// The data of each chunk by its four-character code. Of two chunks with the same code the later one counts.
using DxbcChunkIndex = std::map<u32, std::span<const u8>>;

// Returns nothing if the bytes are no container or a truncated one.
std::optional<DxbcChunkIndex> IndexDxbcChunks(std::span<const u8> container);
// `tag` has four characters. Returns null if there is no such chunk.
const std::span<const u8>* FindDxbcChunk(const DxbcChunkIndex& index, const char* tag);

// Returns a copy of the container's token stream, whose length is in its own header. Throws E_INVALIDARG if
// there is no complete one.
std::vector<u32> ReadDxbcShaderChunk(std::span<const u8> container);

}  // namespace BRIVO

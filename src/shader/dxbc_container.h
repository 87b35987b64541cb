#pragma once

#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"

// Shader containers that applications hand to the driver itself. Nothing in them is trusted.

namespace BRIVO {

// The data of each chunk by its four-character code. Of two chunks with the same code the later one counts.
using DxbcChunkIndex = std::map<u32, std::span<const u8>>;

// Nothing when the bytes are no container, or one that reaches beyond them.
std::optional<DxbcChunkIndex> IndexDxbcChunks(std::span<const u8> container);
// `tag` has four characters. Null when there is no such chunk.
const std::span<const u8>* FindDxbcChunk(const DxbcChunkIndex& index, const char* tag);

// A copy of the container's token stream, as long as it says itself. Throws E_INVALIDARG when there is no
// whole one.
std::vector<u32> ReadDxbcShaderChunk(std::span<const u8> container);

}  // namespace BRIVO

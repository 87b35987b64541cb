#pragma once

#include <span>
#include <vector>

#include "base/types.h"

namespace ShaderCache {

// The checksum covers whole words: up to three bytes at the end of the data take no part.
u64 ChecksumOf(std::span<const u8> data);

// The checksum of each text, in about a third of the time that they take one by one.
std::vector<u64> ChecksumsOf(std::span<const std::span<const u8>> texts);

}  // namespace ShaderCache

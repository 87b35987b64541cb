#pragma once

#include <span>
#include <vector>

#include "base/types.h"

namespace ShaderCache {

// The checksum covers only whole 32-bit words: up to three bytes at the end of the data are left out.
u64 ChecksumOf(std::span<const u8> data);

// Returns the checksum of each text, in about a third of the time of separate calls.
std::vector<u64> ChecksumsOf(std::span<const std::span<const u8>> texts);

}  // namespace ShaderCache

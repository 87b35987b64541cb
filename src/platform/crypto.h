#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "platform/export.h"

namespace platform {

using Digest = std::array<u8, 32>;
PLATFORM_API Digest Sha256(std::span<const u8> data);

// The standard alphabet with padding. The text ends at its first NUL; white space is ignored.
PLATFORM_API std::optional<std::vector<u8>> DecodeBase64(std::string_view text);
PLATFORM_API std::string EncodeBase64(std::span<const u8> data);

using SealKey = std::array<u8, 32>;
// Encrypts with AES-256-GCM. Returns 12 bytes of nonce, 16 of tag, then the ciphertext.
PLATFORM_API std::vector<u8> Seal(const SealKey& key, std::string_view text);
// None if the text was sealed with another key or has been changed since.
PLATFORM_API std::optional<std::string> Unseal(const SealKey& key, std::span<const u8> sealed);

}  // namespace platform

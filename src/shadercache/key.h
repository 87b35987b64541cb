#pragma once

#include <array>
#include <compare>
#include <span>
#include <string>
#include <string_view>

#include "base/types.h"

namespace ShaderCache {

struct [[gnu::packed]] Hash64 {
    u64 value;

    static Hash64 Compute(std::span<const u8> data);

    std::string ToString() const;  // 16 hexadecimal digits, the most significant first
    static Hash64 FromString(std::string_view text);
    auto operator<=>(const Hash64&) const = default;
};

struct Hash256 {
    std::array<u8, 32> bytes;

    static Hash256 Compute(std::span<const u8> data);
    static Hash256 Compute(std::u16string_view text);

    std::string ToString() const;  // 64 hexadecimal digits, byte 0 first
    static Hash256 FromString(std::string_view text);
    auto operator<=>(const Hash256&) const = default;
};

// Identifies an entry. Stored in the cache file in this form.
struct [[gnu::packed]] Key {
    Hash64 shortHash = {};  // of the content hash; 0 in an empty key
    Hash256 contentHash = {};

    Key() = default;
    explicit Key(const Hash256& content) : shortHash(Hash64::Compute(content.bytes)), contentHash(content) {}

    std::string ToString() const { return contentHash.ToString(); }
    static Key FromString(std::string_view text) { return Key(Hash256::FromString(text)); }
    bool operator==(const Key&) const = default;
};
static_assert(sizeof(Key) == 40);

// Containers treat two keys with the same short hash as the same key.
struct ShortHashOfKey {
    std::size_t operator()(const Key& key) const { return key.shortHash.value; }
};
struct SameShortHash {
    bool operator()(const Key& a, const Key& b) const { return a.shortHash == b.shortHash; }
};

}  // namespace ShaderCache

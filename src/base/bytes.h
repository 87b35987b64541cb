#pragma once

#include <bit>
#include <cstring>
#include <span>
#include <type_traits>

#include "base/types.h"

namespace base {

// Copies a field out of a packed record, where it may be unaligned.
template <class T>
T Load(const void* bytes, std::size_t offset = 0) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memcpy(&value, static_cast<const u8*>(bytes) + offset, sizeof value);
    return value;
}

// Loads a record of which only the first `size` bytes are given; the others become 0.
template <class T>
T LoadFirst(const void* bytes, std::size_t size) {
    T value{};
    std::memcpy(&value, bytes, size);
    return value;
}

template <class T>
void Store(void* bytes, std::size_t offset, const std::type_identity_t<T>& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(static_cast<u8*>(bytes) + offset, &value, sizeof value);
}

// Returns the end of the copy. Does not use `std::ranges::copy`: with g++ 12, that copies const bytes one at
// a time.
inline u8* CopyBytes(std::span<const u8> from, void* to) {
    if (!from.empty()) std::memcpy(to, from.data(), from.size());
    return static_cast<u8*>(to) + from.size();
}

template <class T>
constexpr T AlignUp(T value, std::type_identity_t<T> alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

template <class T>
constexpr T DivideUp(T value, std::type_identity_t<T> divisor) {
    return (value + divisor - 1) / divisor;
}

constexpr bool Bit(u64 word, unsigned position) {
    return (word >> position & 1) != 0;
}

// Returns `word` with its `width` bits from `position` on set to the low bits of `value`.
constexpr u32 WithField(u32 word, unsigned position, unsigned width, u32 value) {
    const u32 mask = (width == 32 ? ~0u : (1u << width) - 1) << position;
    return (word & ~mask) | (value << position & mask);
}

// GPU addresses have 48 significant bits; bit 47 is repeated above them.
constexpr u64 CanonicalAddress(u64 address) {
    return static_cast<u64>(static_cast<i64>(address << 16) >> 16);
}

}  // namespace base

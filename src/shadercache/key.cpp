#include "shadercache/key.h"

#include <algorithm>
#include <charconv>

#include "base/bytes.h"
#include "base/hash.h"

namespace ShaderCache {

namespace {

std::string HexadecimalDigits(std::span<const u8> bytes) {
    constexpr char Digits[] = "0123456789abcdef";
    std::string text;
    for (const u8 byte : bytes) text.append({Digits[byte >> 4], Digits[byte & 15]});
    return text;
}

// Reads each byte from two hexadecimal digits. Any other character ends the number of its byte; bytes without
// digits stay zero.
template <std::size_t Size>
std::array<u8, Size> BytesOfDigits(std::string_view text) {
    std::array<u8, Size> bytes = {};
    for (u8& byte : bytes) {
        const std::string_view digits = text.substr(0, 2);
        std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
        text.remove_prefix(digits.size());
    }
    return bytes;
}

}  // namespace

Hash64 Hash64::Compute(std::span<const u8> data) {
    return {CityHash64(data.data(), data.size())};
}

std::string Hash64::ToString() const {
    const u64 mostSignificantFirst = __builtin_bswap64(value);
    return HexadecimalDigits({reinterpret_cast<const u8*>(&mostSignificantFirst), sizeof value});
}

Hash64 Hash64::FromString(std::string_view text) {
    return {__builtin_bswap64(base::Load<u64>(BytesOfDigits<sizeof(u64)>(text).data()))};
}

Hash256 Hash256::Compute(std::span<const u8> data) {
    return {std::bit_cast<std::array<u8, 32>>(CityHashCrc256(data.data(), data.size()))};
}

Hash256 Hash256::Compute(std::u16string_view text) {
    return Compute({reinterpret_cast<const u8*>(text.data()), text.size() * sizeof(char16_t)});
}

std::string Hash256::ToString() const {
    return HexadecimalDigits(bytes);
}

Hash256 Hash256::FromString(std::string_view text) {
    return {BytesOfDigits<32>(text)};
}

}  // namespace ShaderCache

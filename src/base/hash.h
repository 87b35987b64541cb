#pragma once

#include <array>
#include <functional>
#include <span>

#include "base/types.h"

// Version 1.1 of the CityHash family. Stored keys and file names depend on these values bit for bit.
u32 CityHash32(const void* data, std::size_t length);
u64 CityHash64(const void* data, std::size_t length);
std::array<u64, 4> CityHashCrc256(const void* data, std::size_t length);
u64 Hash128to64(u64 low, u64 high);

// The hash by which the runtime identifies a shader.
struct ShaderHash128 {
    u64 low;
    u64 high;
    bool operator==(const ShaderHash128&) const = default;
};
template <>
struct std::hash<ShaderHash128> {
    std::size_t operator()(const ShaderHash128& shader) const { return Hash128to64(shader.low, shader.high); }
};

// One step of the word-mixing hash. `Word` is a u32, or a vector of them to compute several hashes at once.
template <class Word>
constexpr void MixWord(Word& a, Word& b, Word& c, const Word& word) {
    a ^= word;
    a -= b, a -= c, a ^= c >> 13;
    b -= c, b -= a, b ^= a << 8;
    c -= a, c -= b, c ^= b >> 13;
    a -= b, a -= c, a ^= c >> 12;
    b -= c, b -= a, b ^= a << 16;
    c -= a, c -= b, c ^= b >> 5;
    a -= b, a -= c, a ^= c >> 3;
    b -= c, b -= a, b ^= a << 10;
    c -= a, c -= b, c ^= b >> 15;
}

// The word-mixing hash of driver state. Mix in any number of words and bytes, then read `Value()`.
class HashChain {
  public:
    static constexpr u64 Empty = 0x71374491'B5C0FBCF;
    static constexpr u32 Start = 0x428A2F98;

    constexpr explicit HashChain(u64 seed = Empty)
        : b_(static_cast<u32>(seed >> 32)), c_(static_cast<u32>(seed)) {}

    constexpr void Mix(u32 word) { MixWord(a_, b_, c_, word); }
    void Mix64(u64 value) {
        Mix(static_cast<u32>(value));
        Mix(static_cast<u32>(value >> 32));
    }
    void HashBytes(const void* data, std::size_t length);

    u64 Value() const { return static_cast<u64>(b_) << 32 | c_; }

  private:
    u32 a_ = Start;
    u32 b_;
    u32 c_;
};

// A seed of 0 means HashChain::Empty.
u64 HashWords(const u32* words, std::size_t count, u64 seed = 0);

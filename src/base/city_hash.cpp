#include <nmmintrin.h>

#include <bit>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/hash.h"

namespace {

constexpr u64 K0 = 0xC3A5C85C97CB3127;
constexpr u64 K1 = 0xB492B66FBE98F273;
constexpr u64 K2 = 0x9AE16A3B2F90404F;
constexpr u64 JoinMultiplier = 0x9DDFEA08EB382D69;

constexpr u32 C1 = 0xCC9E2D51;
constexpr u32 C2 = 0x1B873593;
constexpr u32 C3 = 0xE6546B64;

u64 Word(const u8* at) {
    return base::Load<u64>(at);
}
u32 HalfWord(const u8* at) {
    return base::Load<u32>(at);
}

constexpr u64 Fold(u64 x) {
    return x ^ x >> 47;
}

constexpr u64 Join(u64 u, u64 v, u64 multiplier = JoinMultiplier) {
    const u64 a = Fold((u ^ v) * multiplier);
    const u64 b = Fold((v ^ a) * multiplier);
    return b * multiplier;
}

u64 Swap(u64 x) {
    return __builtin_bswap64(x);
}
u32 Swap(u32 x) {
    return __builtin_bswap32(x);
}

struct Pair {
    u64 first;
    u64 second;
};

// Hashes 32 bytes with two seeds.
Pair Weak(const u8* at, u64 a, u64 b) {
    const u64 w = Word(at), x = Word(at + 8), y = Word(at + 16), z = Word(at + 24);
    const u64 first = a + w;
    const u64 turned = std::rotr(b + first + z, 21);
    const u64 second = first + x + y;
    return {second + z, turned + std::rotr(second, 44) + first};
}

u64 HashUpTo16(const u8* data, std::size_t n) {
    const u8* end = data + n;
    const u64 m = K2 + 2 * n;
    if (n >= 8) {
        const u64 a = Word(data) + K2;
        const u64 b = Word(end - 8);
        return Join(std::rotr(b, 37) * m + a, (std::rotr(a, 25) + b) * m, m);
    }
    if (n >= 4) return Join(n + 8 * static_cast<u64>(HalfWord(data)), HalfWord(end - 4), m);
    if (n > 0) {
        const u32 y = data[0] + (static_cast<u32>(data[n / 2]) << 8);
        const u32 z = static_cast<u32>(n) + (static_cast<u32>(end[-1]) << 2);
        return Fold(y * K2 ^ z * K0) * K2;
    }
    return K2;
}

u64 HashUpTo32(const u8* data, std::size_t n) {
    const u8* end = data + n;
    const u64 m = K2 + 2 * n;
    const u64 a = Word(data) * K1;
    const u64 b = Word(data + 8);
    const u64 c = Word(end - 8) * m;
    const u64 d = Word(end - 16) * K2;
    return Join(std::rotr(a + b, 43) + std::rotr(c, 30) + d, a + std::rotr(b + K2, 18) + c, m);
}

u64 HashUpTo64(const u8* data, std::size_t n) {
    const u8* end = data + n;
    const u64 m = K2 + 2 * n;
    const u64 a = Word(data) * K2;
    const u64 b = Word(data + 8);
    const u64 c = Word(end - 24);
    const u64 d = Word(end - 32);
    const u64 e = Word(data + 16) * K2;
    const u64 f = Word(data + 24) * 9;
    const u64 g = Word(end - 8);
    const u64 h = Word(end - 16) * m;
    const u64 u = std::rotr(a + g, 43) + (std::rotr(b, 30) + c) * 9;
    const u64 v = ((a + g) ^ d) + f + 1;
    const u64 w = Swap((u + v) * m) + h;
    const u64 x = std::rotr(e + f, 42) + c;
    const u64 y = (Swap((v + w) * m) + g) * m;
    const u64 z = e + f + c;
    const u64 last = Swap((x + z) * m + y) + b;
    return Fold((z + last) * m + d + h) * m + x;
}

// The 256-bit hash of at least 240 bytes.
class CrcRounds {
  public:
    CrcRounds(const u8* data, std::size_t length, u32 seed) : at_(data), x_(seed) {
        a_ = Word(data + 56) + K0;
        b_ = Word(data + 96) + K0;
        c_ = r0_ = Join(b_, length);
        d_ = r1_ = Word(data + 120) * K0 + length;
        e_ = Word(data + 184) + seed;
        h_ = c_ + d_;
    }

    std::array<u64, 4> Run(std::size_t length) {
        const u8* end = at_ + length;
        for (std::size_t whole = length / 240; whole != 0; --whole) {
            Chunk(0), Cycle(a_, h_, c_);
            Chunk(33), Cycle(a_, h_, f_);
            Chunk(0), Cycle(b_, h_, f_);
            Chunk(42), Cycle(b_, h_, d_);
            Chunk(0), Cycle(b_, h_, e_);
            Chunk(33), Cycle(a_, h_, e_);
        }
        while (end - at_ >= 40) {
            Chunk(29);
            e_ ^= std::rotr(a_, 20);
            h_ += std::rotr(b_, 30);
            g_ ^= std::rotr(c_, 40);
            f_ += std::rotr(d_, 34);
            Cycle(c_, h_, g_);
        }
        if (at_ != end) {
            at_ = end - 40;
            Chunk(33);
            e_ ^= std::rotr(a_, 43);
            h_ += std::rotr(b_, 42);
            g_ ^= std::rotr(c_, 41);
            f_ += std::rotr(d_, 40);
        }
        return Finish();
    }

  private:
    // p takes r's value, q the old p, r the old q.
    static void Cycle(u64& p, u64& q, u64& r) {
        std::swap(p, q);
        std::swap(p, r);
    }

    void Chunk(int turn) {
        const u64 p0 = Word(at_), p1 = Word(at_ + 8), p2 = Word(at_ + 16), p3 = Word(at_ + 24),
                  p4 = Word(at_ + 32);
        at_ += 40;
        Cycle(x_, z_, y_);
        b_ += p0, c_ += p1, d_ += p2, e_ += p3, f_ += p4;
        a_ += b_, h_ += f_, b_ += c_, f_ += d_, g_ += e_, e_ += z_, g_ += x_;
        z_ = _mm_crc32_u64(z_, b_ + g_);
        y_ = _mm_crc32_u64(y_, e_ + h_);
        x_ = _mm_crc32_u64(x_, f_ + a_);
        e_ = std::rotr(e_, turn);
        c_ += e_;
    }

    std::array<u64, 4> Finish() {
        r0_ ^= h_;
        r1_ ^= g_;
        g_ += h_;
        a_ = Join(a_, g_ + z_);
        x_ += y_ << 32;
        b_ += x_;
        c_ = Join(c_, z_) + h_;
        d_ = Join(d_, e_ + r0_);
        g_ += e_;
        h_ += Join(x_, f_);
        e_ = Join(a_, d_) + g_;
        z_ = Join(b_, c_) + a_;
        y_ = Join(g_, h_) + c_;
        r0_ = e_ + z_ + y_ + x_;
        a_ = Fold((a_ + y_) * K0) * K0 + b_;
        r1_ += a_ + r0_;
        a_ = Fold(a_ * K0) * K0 + c_;
        const u64 r2 = a_ + r1_;
        a_ = Fold((a_ + e_) * K0) * K0;
        return {r0_, r1_, r2, a_ + r2};
    }

    const u8* at_;
    u64 a_, b_, c_, d_, e_, f_ = 0, g_ = 0, h_;
    u64 x_, y_ = 0, z_ = 0;
    u64 r0_, r1_;
};

constexpr u32 Scramble(u32 x) {
    return std::rotr(x * C1, 17) * C2;
}
constexpr u32 Mix(u32 a, u32 h) {
    return std::rotr(h ^ Scramble(a), 19) * 5 + C3;
}
constexpr u32 Step(u32 x, int turn) {
    return std::rotr(x, turn) * 5 + C3;
}

constexpr u32 Finish(u32 h) {
    h = (h ^ h >> 16) * 0x85EBCA6B;
    h = (h ^ h >> 13) * 0xC2B2AE35;
    return h ^ h >> 16;
}

u32 Hash32Long(const u8* data, std::size_t length) {
    const u8* end = data + length;
    const u32 n = static_cast<u32>(length);
    u32 h = n, g = C1 * n, f = g;
    h = Step(h ^ Scramble(HalfWord(end - 4)), 19);
    h = Step(h ^ Scramble(HalfWord(end - 16)), 19);
    g = Step(g ^ Scramble(HalfWord(end - 8)), 19);
    g = Step(g ^ Scramble(HalfWord(end - 12)), 19);
    f = Step(f + Scramble(HalfWord(end - 20)), 19);
    for (std::size_t block = (length - 1) / 20; block != 0; --block, data += 20) {
        const u32 p0 = HalfWord(data), p1 = HalfWord(data + 4), p2 = HalfWord(data + 8),
                  p3 = HalfWord(data + 12), p4 = HalfWord(data + 16);
        h = Step(h ^ Scramble(p0), 18);
        f = std::rotr(f + p1, 19) * C1;
        g = Step(g + Scramble(p2), 18);
        h = Step(h ^ (Scramble(p3) + p1), 19);
        g = Swap(g ^ p4) * 5;
        h = Swap(h + 5 * p4);
        f += Scramble(p0);
        std::swap(f, h);
        std::swap(f, g);
    }
    g = std::rotr(std::rotr(g, 11) * C1, 17) * C1;
    f = std::rotr(std::rotr(f, 11) * C1, 17) * C1;
    h = std::rotr(Step(h + g, 19), 17) * C1;
    return std::rotr(Step(h + f, 19), 17) * C1;
}

}  // namespace

u64 Hash128to64(u64 low, u64 high) {
    return Join(low, high);
}

u64 CityHash64(const void* bytes, std::size_t length) {
    const u8* data = static_cast<const u8*>(bytes);
    if (length <= 16) return HashUpTo16(data, length);
    if (length <= 32) return HashUpTo32(data, length);
    if (length <= 64) return HashUpTo64(data, length);

    const u8* end = data + length;
    u64 x = Word(end - 40);
    u64 y = Word(end - 16) + Word(end - 56);
    u64 z = Join(Word(end - 48) + length, Word(end - 24));
    Pair v = Weak(end - 64, length, z);
    Pair w = Weak(end - 32, y + K1, x);
    x = x * K1 + Word(data);
    for (std::size_t block = (length - 1) / 64; block != 0; --block, data += 64) {
        x = std::rotr(x + y + v.first + Word(data + 8), 37) * K1;
        y = std::rotr(y + v.second + Word(data + 48), 42) * K1;
        x ^= w.second;
        y += v.first + Word(data + 40);
        z = std::rotr(z + w.first, 33) * K1;
        v = Weak(data, v.second * K1, x + w.first);
        w = Weak(data + 32, z + w.second, y + Word(data + 16));
        std::swap(z, x);
    }
    return Join(Join(v.first, w.first) + Fold(y) * K1 + z, Join(v.second, w.second) + x);
}

u32 CityHash32(const void* bytes, std::size_t length) {
    const u8* data = static_cast<const u8*>(bytes);
    const u8* end = data + length;
    const u32 n = static_cast<u32>(length);
    if (length <= 4) {
        u32 b = 0, c = 9;
        for (; data != end; ++data) {
            b = b * C1 + static_cast<u32>(static_cast<i8>(*data));
            c ^= b;
        }
        return Finish(Mix(b, Mix(n, c)));
    }
    if (length <= 12) {
        const u32 a = n + HalfWord(data), b = 5 * n + HalfWord(end - 4),
                  c = 9 + HalfWord(data + (length / 2 & 4));
        return Finish(Mix(c, Mix(b, Mix(a, 5 * n))));
    }
    if (length <= 24) {
        u32 h = n;
        for (const u8* at : {data + length / 2 - 4, data + 4, end - 8, data + length / 2, data, end - 4}) {
            h = Mix(HalfWord(at), h);
        }
        return Finish(h);
    }
    return Hash32Long(data, length);
}

std::array<u64, 4> CityHashCrc256(const void* bytes, std::size_t length) {
    const u8* data = static_cast<const u8*>(bytes);
    constexpr std::size_t Round = 240;
    if (length >= Round) return CrcRounds(data, length, 0).Run(length);
    std::array<u8, Round> padded{};
    if (length != 0) std::memcpy(padded.data(), data, length);
    return CrcRounds(padded.data(), Round, ~static_cast<u32>(length)).Run(Round);
}

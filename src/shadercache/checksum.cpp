#include "shadercache/checksum.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "base/bytes.h"
#include "base/hash.h"

namespace ShaderCache {

namespace {

constexpr u32 StartB = HashChain::Empty >> 32;
constexpr u32 StartC = static_cast<u32>(HashChain::Empty);

u64 Finish(u32 a, u32 b, u32 c, std::span<const u8> rest) {
    for (; rest.size() >= sizeof(u32); rest = rest.subspan(sizeof(u32))) {
        MixWord(a, b, c, base::Load<u32>(rest.data()));
    }
    return u64{b} << 32 | c;
}

// Each step of a checksum depends on the one before it, so several texts are processed side by side.
constexpr std::size_t Lanes = 8;
using Words [[gnu::vector_size(Lanes * sizeof(u32))]] = u32;

std::array<u64, Lanes> ChecksumsSideBySide(const std::array<std::span<const u8>, Lanes>& texts) {
    std::size_t shortest = std::numeric_limits<std::size_t>::max();
    for (const auto& text : texts) shortest = std::min(shortest, text.size() & ~std::size_t{3});

    Words a = Words{} + HashChain::Start, b = Words{} + StartB, c = Words{} + StartC;
    for (std::size_t at = 0; at < shortest; at += sizeof(u32)) {
        const auto word = [&](std::size_t lane) { return base::Load<u32>(texts[lane].data(), at); };
        MixWord(a, b, c, Words{word(0), word(1), word(2), word(3), word(4), word(5), word(6), word(7)});
    }

    std::array<u64, Lanes> checksums;
    for (std::size_t i = 0; i < Lanes; ++i)
        checksums[i] = Finish(a[i], b[i], c[i], texts[i].subspan(shortest));
    return checksums;
}

}  // namespace

u64 ChecksumOf(std::span<const u8> data) {
    return Finish(HashChain::Start, StartB, StartC, data);
}

std::vector<u64> ChecksumsOf(std::span<const std::span<const u8>> texts) {
    // Sorted, so that texts that are processed side by side have similar lengths.
    std::vector<std::size_t> bySize(texts.size());
    std::iota(bySize.begin(), bySize.end(), 0);
    std::ranges::sort(bySize, {}, [&](std::size_t i) { return texts[i].size(); });

    std::vector<u64> checksums(texts.size());
    std::size_t next = 0;
    for (; next + Lanes <= texts.size(); next += Lanes) {
        std::array<std::span<const u8>, Lanes> group;
        for (std::size_t i = 0; i < Lanes; ++i) group[i] = texts[bySize[next + i]];
        const std::array<u64, Lanes> results = ChecksumsSideBySide(group);
        for (std::size_t i = 0; i < Lanes; ++i) checksums[bySize[next + i]] = results[i];
    }
    for (; next < texts.size(); ++next) checksums[bySize[next]] = ChecksumOf(texts[bySize[next]]);
    return checksums;
}

}  // namespace ShaderCache

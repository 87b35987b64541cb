#include "base/gpu_copy.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

namespace {

__m128i LoadLine(const u8* source) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(source));
}
void StreamLine(u8* destination, __m128i line) {
    _mm_stream_si128(reinterpret_cast<__m128i*>(destination), line);
}
void StoreLine(u8* destination, __m128i line) {
    _mm_store_si128(reinterpret_cast<__m128i*>(destination), line);
}

std::size_t Misalignment(const u8* pointer, std::size_t alignment) {
    return reinterpret_cast<std::uintptr_t>(pointer) % alignment;
}

void CopyWords(u8*& destination, const u8*& source, std::size_t& count, std::size_t words) {
    for (; words != 0; --words, destination += 4, source += 4, count -= 4)
        std::memcpy(destination, source, 4);
}

// Copies whole words of 4 bytes, then the last bytes one by one.
void CopyTail(u8* destination, const u8* source, std::size_t count) {
    CopyWords(destination, source, count, count / 4);
    for (; count != 0; --count) *destination++ = *source++;
}

template <void (*Store)(u8*, __m128i)>
void CopyBlocks(u8*& destination, const u8*& source, std::size_t& count) {
    for (; count >= 128; destination += 128, source += 128, count -= 128) {
        for (int i = 0; i < 8; ++i) Store(destination + 16 * i, LoadLine(source + 16 * i));
    }
}

}  // namespace

void StreamCopyToGpuMemory(void* to, const void* from, std::size_t count) {
    u8* destination = static_cast<u8*>(to);
    const u8* source = static_cast<const u8*>(from);
    if (count >= 16) {
        if (const std::size_t past = Misalignment(destination, 16); past != 0) {
            const std::size_t first = 16 - past;
            alignas(16) u8 mask[16] = {};
            std::fill_n(mask, first, u8{0x80});
            _mm_maskmoveu_si128(LoadLine(source), _mm_load_si128(reinterpret_cast<const __m128i*>(mask)),
                                reinterpret_cast<char*>(destination));
            destination += first, source += first, count -= first;
        }
        CopyBlocks<StreamLine>(destination, source, count);
        for (; count >= 16; destination += 16, source += 16, count -= 16)
            StreamLine(destination, LoadLine(source));
    }
    CopyTail(destination, source, count);
}

void FastMemCopy(void* to, const void* from, std::size_t count) {
    u8* destination = static_cast<u8*>(to);
    const u8* source = static_cast<const u8*>(from);
    if (count > 8) {
        if (const std::size_t past = Misalignment(destination, 4); past != 0) {
            for (std::size_t first = 4 - past; first != 0; --first, --count) *destination++ = *source++;
        }
    }
    if (count > 64) {
        CopyWords(destination, source, count, (16 - Misalignment(destination, 16)) % 16 / 4);
        constexpr std::size_t WorthKeepingInCache = 0x80000;
        if (count > WorthKeepingInCache) {
            CopyBlocks<StreamLine>(destination, source, count);
        } else {
            CopyBlocks<StoreLine>(destination, source, count);
        }
        for (; count >= 16; destination += 16, source += 16, count -= 16)
            StoreLine(destination, LoadLine(source));
    }
    CopyTail(destination, source, count);
}

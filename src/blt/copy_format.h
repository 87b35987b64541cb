#pragma once

#include "blt/copy.h"

namespace BRIVO {

// The unit that a copy moves: one element of the surfaces, several, or a part of one.
struct CopyElement {
    GpuFormat format;
    u32 size;     // in bytes, a power of two
    u32 ownSize;  // of an element of the surfaces, in bytes

    // As large as one of the surfaces' elements, or a third of that if the size is not a power of two.
    static CopyElement Raw(u32 ownSize) {
        const u32 size = ownSize & -ownSize;
        return {RawFormat::OfSize(size), size, ownSize};
    }

    // The number of copy elements that cover this many elements of the surfaces.
    u64 Covering(u64 ownElements) const { return OfBytes(ownElements * ownSize + size - 1); }
    u64 OfBytes(u64 bytes) const { return bytes >> std::countr_zero(size); }
};

// If either side has an auxiliary surface, chooses a format that works with it. For other copies, the element
// is as wide as the layouts and the edges of the copy allow.
CopyElement ChooseCopyElementFormat(const CopyKernelParams& copy);

}  // namespace BRIVO

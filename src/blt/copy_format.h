#pragma once

#include "blt/copy.h"

namespace BRIVO {

// What a copy moves at once: several of the surfaces' own elements, one, or a part of one.
struct CopyElement {
    u32 format;  // the GPU's code
    u32 size;    // a power of two
    u32 ownSize;

    // One of the surfaces' elements as it is, or in three parts.
    static CopyElement Raw(u32 ownSize) {
        const u32 size = ownSize & -ownSize;
        return {RawFormat::OfSize(size), size, ownSize};
    }

    // How many it takes to cover these.
    u64 Covering(u64 ownElements) const { return OfBytes(ownElements * ownSize + size - 1); }
    u64 OfBytes(u64 bytes) const { return bytes >> std::countr_zero(size); }
};

// Surfaces with an auxiliary surface keep a format that it understands. Between others, the element is as
// wide as the layouts and the edges of the copy allow.
CopyElement ChooseCopyElementFormat(const CopyKernelParams& copy);

}  // namespace BRIVO

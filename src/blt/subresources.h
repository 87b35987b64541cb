#pragma once

#include <algorithm>

#include "siblings/skm.h"

namespace BRIVO {

// Returns at least 1, although a layout that another driver has shared may say 0.
inline u32 ArraySizeOf(const siblings::SkmResourceInfo& layout) {
    return std::max(layout.arraySize, 1u);
}

// Some mips of some slices of one plane.
struct SubresourceRange {
    u32 firstMip;
    u32 mipCount;
    u32 firstSlice;
    u32 sliceCount;

    static SubresourceRange All(const siblings::SkmResourceInfo& layout) {
        return {0, layout.highestMip + 1, 0, ArraySizeOf(layout)};
    }
    // `index` may belong to any plane.
    static SubresourceRange One(const siblings::SkmResourceInfo& layout, u32 index) {
        const u32 mips = layout.highestMip + 1;
        return {index % mips, 1, index / mips % ArraySizeOf(layout), 1};
    }

    // The slices of a mip that the range covers: in a volume, all depth slices.
    struct Slices {
        u32 first, end;
    };
    Slices SlicesOf(const siblings::SkmResourceInfo& layout, u32 mip) const {
        if (layout.resourceType == siblings::SkmResourceType::Texture3D)
            return {0, layout.operations->GetMipDepth(&layout, mip)};
        return {firstSlice, firstSlice + sliceCount};
    }
};

// The number of subresources in a plane. Indices from this number on belong to the stencil or other planes.
inline u32 SubresourcesOfPlane(const siblings::SkmResourceInfo& layout) {
    return (layout.highestMip + 1) * ArraySizeOf(layout);
}

}  // namespace BRIVO

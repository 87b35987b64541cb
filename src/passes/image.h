#pragma once

#include <algorithm>

#include "passes/tables.h"

namespace BRIVO::passes {

// An image that an application presents. The passes work on the first mip of each slice.
struct Image {
    // Stereo images have two slices.
    static bool Suits(const ddi::ResourceDescription& description) {
        return description.dimension == ddi::ResourceDimension::Texture2D && description.width < ~0u &&
               description.depthOrArraySize <= 2;
    }

    Image(Handle ofResource, const ddi::ResourceDescription& description)
        : resource(ofResource),
          width(static_cast<u32>(description.width)),
          height(description.height),
          format(description.format),
          slices(description.depthOrArraySize),
          mips(std::max<u16>(description.mipCount, 1)) {}

    bool IsSrgb() const {
        return format == ddi::Format::R8G8B8A8_UNORM_SRGB || format == ddi::Format::B8G8R8A8_UNORM_SRGB ||
               format == ddi::Format::B8G8R8X8_UNORM_SRGB;
    }
    u32 Subresource(u32 slice) const { return slice * mips; }

    Handle resource;
    u32 width;
    u32 height;
    ddi::Format format;
    u16 slices;
    u16 mips;
};

}  // namespace BRIVO::passes

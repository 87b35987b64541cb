#pragma once

#include "blt/copy_piece.h"
#include "blt/copy_surface.h"
#include "gpu/surface_formats.h"

// Applications upload textures by the thousand while they load. This is a short path for the usual upload: it
// skips the choices that blt/copy.h makes, and writes the same draw.

namespace BRIVO {

struct PlainUpload {
    const Resource& texture;
    u32 subresource;
    u32 x, y;
    const Resource& buffer;
    u64 offset;
    const ddi::Footprint& footprint;

    // Whether the whole footprint goes texel by texel into a tiled two-dimensional texture without auxiliary
    // surfaces, with nothing to clip or refuse.
    [[gnu::always_inline]] bool IsPossible() const {
        const ResourceShape& shape = texture.Shape();
        const SurfaceFormat& format = SurfaceFormatOf(shape.format);
        const u32 size = format.bits / 8u;
        if (!texture.HasPlainViews() || shape.dimension != ddi::ResourceDimension::Texture2D ||
            texture.Has(ddi::ResourceFlags::DepthStencil) || footprint.format != shape.format ||
            format.Is(SurfaceFormat::Compressed) || !std::has_single_bit(size) ||
            texture.ViewState().Get(SurfaceStateDescriptor::TileMode) == 0 ||
            subresource >= u32{shape.mipCount} * shape.depthOrArraySize) {
            return false;
        }
        const u32 mip = subresource % shape.mipCount;
        const u64 row = u64{footprint.width} * size;
        const bool fitsTexture = footprint.width != 0 && u64{x} + footprint.width <= shape.width >> mip &&
                                 footprint.height != 0 && u64{y} + footprint.height <= shape.height >> mip;
        return fitsTexture && (offset & (size - 1)) == 0 && row <= footprint.rowPitch &&
               footprint.rowPitch <= SurfaceStateDescriptor::Pitch.Mask() &&
               LiesInBuffer(buffer, offset, u64{footprint.height - 1} * footprint.rowPitch + row);
    }
};

void BuildPlainUpload(const PlainUpload& upload, KernelDispatchPackage& package);

}  // namespace BRIVO

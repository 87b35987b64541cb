#include "cmdlist/transfer/tile_copies.h"

#include "blt/copy_buffer.h"
#include "blt/subresources.h"
#include "blt/tiles.h"
#include "cmdlist/transfer/barrier_resolves.h"
#include "cmdlist/transfer/recorder.h"
#include "core/adapter.h"
#include "gpu/state_bases.h"

namespace BRIVO {

namespace {

// The tiles of one subresource.
struct TileGrid {
    TileGrid(const Resource& tiled, u32 subresource) : surface(tiled, subresource) {
        const std::optional<StandardTileShape> standard = ComputeStandardTileShape(surface);
        if (!standard) throw Exception(DXGI_ERROR_UNSUPPORTED);
        shape = *standard;
        footprint = BuildFootprintLayout(surface, shape);
        const u64 width = tiled.IsBuffer() ? footprint->width : surface.width;  // may exceed 32 bits
        columns = static_cast<u32>(base::DivideUp(width, shape.width));
        rows = base::DivideUp(surface.height, shape.height);
        layers = base::DivideUp(surface.depth, shape.depth);
    }

    // Throws E_INVALIDARG unless there are at least this many columns, rows and layers.
    void Require(u64 right, u64 bottom, u64 back) const {
        if (right > columns || bottom > rows || back > layers) throw Exception(E_INVALIDARG);
    }

    CopySurface surface;
    StandardTileShape shape{};
    siblings::OwnedLayout footprint;
    u32 columns = 1, rows = 1, layers = 1;
};

class TileCopy {
  public:
    TileCopy(CommandList& list, const Resource& tiled, CopyRole role, const Resource& buffer, u64 offset)
        : list_(list), tiled_(tiled), role_(role), buffer_(buffer), offset_(offset) {}

    // In an array, the depth of a box counts slices.
    void CopyBox(const ddi::TileCoordinate& start, const ddi::TileRegionSize& size) {
        const bool isVolume = tiled_.Shape().dimension == ddi::ResourceDimension::Texture3D;
        for (u32 z = 0; z < size.depth; ++z) {
            const u32 subresource = start.subresource + (isVolume ? 0 : z * Mips());
            const TileGrid grid(tiled_, subresource);
            const u32 layer = start.z + (isVolume ? z : 0);
            grid.Require(u64{start.x} + size.width, u64{start.y} + size.height, u64{layer} + 1);
            for (u32 y = 0; y < size.height; ++y) {
                for (u32 x = 0; x < size.width; ++x) CopyTile(grid, start.x + x, start.y + y, layer);
            }
            Finish(subresource);
        }
    }

    // Copies tiles row by row, and continues in the following subresources while there are any.
    void CopyRun(ddi::TileCoordinate start, u32 count) {
        const u32 subresources = SubresourcesOfPlane(tiled_.Layout()) * PlaneCountOf(tiled_);
        do {
            const TileGrid grid(tiled_, start.subresource);
            grid.Require(u64{start.x} + 1, u64{start.y} + 1, u64{start.z} + 1);
            const u32 perLayer = grid.columns * grid.rows;
            u32 tile = start.z * perLayer + start.y * grid.columns + start.x;
            for (; count != 0 && tile < perLayer * grid.layers; --count, ++tile)
                CopyTile(grid, tile % grid.columns, tile % perLayer / grid.columns, tile / perLayer);
            Finish(start.subresource);
            start = {.subresource = start.subresource + 1};
        } while (count != 0 && start.subresource < subresources);
    }

  private:
    u32 Mips() const { return tiled_.Layout().highestMip + 1; }

    BufferCopyParams TileOfBuffer(u32 tile) const {
        const u64 start = u64{tile} * ddi::TileBytes;
        const u64 size = std::min<u64>(ddi::TileBytes, tiled_.Shape().width - start);
        if (role_ == CopyRole::Destination) return {tiled_, start, buffer_, offset_, size};
        return {buffer_, offset_, tiled_, start, size};
    }

    void Finish(u32 subresource) {
        if (role_ == CopyRole::Destination) ResolveAfterCopy(list_, tiled_, subresource);
    }

    void CopyTile(const TileGrid& grid, u32 column, u32 row, u32 layer) {
        RequireBufferRange(buffer_, offset_, ddi::TileBytes);
        KernelDispatchPackage package = BeginBuiltIn(list_);
        EmitFencedCopyFlushes(list_);
        EmitSurfaceStateBase(package.commands, list_.memory.surfaceStates.BaseAddress(),
                             list_.device.adapter.layoutModule.Caches(), list_.device.switches);
        if (tiled_.IsBuffer()) {
            BuildCopyBufferTileKernelArgs(TileOfBuffer(column), package);
        } else {
            BuildCopyTilesKernelArgs(
                {grid.surface, grid.shape, {column, row, layer}, buffer_, offset_, *grid.footprint, role_},
                package);
        }
        EmitFencedCopyFlushes(list_);
        offset_ += ddi::TileBytes;
    }

    CommandList& list_;
    const Resource& tiled_;
    const CopyRole role_;
    const Resource& buffer_;
    u64 offset_;  // of the next tile
};

}  // namespace

void CopyTiles(CommandList& list, Resource& tiled, const ddi::TileCoordinate* start,
               const ddi::TileRegionSize* size, Resource& buffer, u64 offset, u32 flags) {
    using Flags = ddi::TileCopyFlags;
    if ((flags & (Flags::ToTiles | Flags::ToBuffer)) == 0) return;
    TileCopy copy(list, tiled, (flags & Flags::ToTiles) != 0 ? CopyRole::Destination : CopyRole::Source,
                  buffer, offset);
    if (Require(size)->isBox != 0) {
        copy.CopyBox(*Require(start), *size);
    } else {
        copy.CopyRun(*Require(start), size->tileCount);
    }
}

}  // namespace BRIVO

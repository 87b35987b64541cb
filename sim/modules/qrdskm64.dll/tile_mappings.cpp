#include "tile_mappings.h"

#include <algorithm>
#include <vector>

#include "siblings/skm_allocation.h"
#include "surface.h"

namespace layout {

namespace {

using namespace siblings;

constexpr u64 TileSize = 0x10000;
constexpr u32 ListOfUpdates = 0;
constexpr u32 ListOfCopies = 1;

SkmMappingOperation Operation(SkmMappingOperation::Kind kind, const MappingTarget& target) {
    SkmMappingOperation operation{};
    operation.version = SkmMappingOperation::Version;
    operation.code = SkmMappingOperation::Code;
    operation.kind = kind;
    operation.context = target.context;
    return operation;
}

HRESULT ChangeRange(SkmMappingOperation::Kind kind, const MappingTarget& target, SkmResourceInfo* layout) {
    SkmMappingOperation operation = Operation(kind, target);
    operation.range.layout = layout;
    return target.callback(target.device, &operation);
}

// Walks over the tiles of a resource in their order: x, y, z, mip, slice. The mips of a mip tail have one
// tile.
class TileWalk {
  public:
    TileWalk(const SkmResourceInfo& record, const ddi::TileCoordinate& start)
        : record_(record), surface_(record), at_(start) {}

    bool IsAtEnd() const {
        if (IsBuffer()) return at_.x * TileSize >= AllocationSize(record_);
        return Slice() >= std::max(record_.arraySize, 1u);
    }
    u64 Offset() const {
        if (IsBuffer()) return at_.x * TileSize;
        return surface_.TileOffset(Slice(), Mip(), at_.x, at_.y, at_.z);
    }
    void Advance() {
        ++at_.x;
        if (IsBuffer()) return;
        const Extent tiles = surface_.Tiles(Mip());
        if (at_.x < tiles.width) return;
        at_.x = 0;
        if (++at_.y < tiles.height) return;
        at_.y = 0;
        if (++at_.z < tiles.depth) return;
        at_.z = 0;
        at_.subresource = Mip() < surface_.MipTailStart() ? at_.subresource + 1 : (Slice() + 1) * MipCount();
    }

  private:
    bool IsBuffer() const { return !surface_.Has64KTiles(); }
    u32 MipCount() const { return record_.highestMip + 1; }
    u32 Mip() const { return at_.subresource % MipCount(); }
    u32 Slice() const { return at_.subresource / MipCount(); }

    const SkmResourceInfo& record_;
    Surface surface_;
    ddi::TileCoordinate at_;
};

void AppendBox(std::vector<u64>& offsets, const SkmResourceInfo& record, const ddi::TileCoordinate& start,
               const ddi::TileRegionSize& size) {
    for (u32 z = 0; z < size.depth; ++z) {
        for (u32 y = 0; y < size.height; ++y) {
            for (u32 x = 0; x < size.width; ++x) {
                const TileWalk tile(record, {start.x + x, start.y + y, start.z + z, start.subresource});
                offsets.push_back(tile.Offset());
            }
        }
    }
}

// The places of all tiles that the regions name, in the order in which pages are given to them.
std::vector<u64> TilesOf(const SkmResourceInfo& record, u32 regionCount, const ddi::TileCoordinate* starts,
                         const ddi::TileRegionSize* sizes) {
    std::vector<u64> offsets;
    for (u32 region = 0; region < regionCount; ++region) {
        const ddi::TileCoordinate start = starts != nullptr ? starts[region] : ddi::TileCoordinate{};
        if (sizes != nullptr && sizes[region].isBox != 0) {
            AppendBox(offsets, record, start, sizes[region]);
            continue;
        }
        u32 left = sizes != nullptr ? sizes[region].tileCount : starts != nullptr ? 1 : ~0u;
        for (TileWalk tile(record, start); left != 0 && !tile.IsAtEnd(); --left, tile.Advance()) {
            offsets.push_back(tile.Offset());
        }
    }
    return offsets;
}

bool LieInside(const std::vector<u64>& offsets, const SkmResourceInfo& record) {
    const u64 size = AllocationSize(record);
    return std::all_of(offsets.begin(), offsets.end(),
                       [size](u64 offset) { return offset + TileSize <= size; });
}

// One tile and what it gets; `page` is an offset in the heap or in the source of a copy.
struct TileChange {
    SkmMappingOperation::Kind kind;
    u64 tile;
    u64 page;

    bool Continues(const TileChange& first, u64 size) const {
        return kind == first.kind && tile == first.tile + size &&
               (kind == SkmMappingOperation::UnmapPages || page == first.page + size);
    }
};

HRESULT Carry(const MappingTarget& target, const SkmTileRequest& request, const TileChange& change,
              u64 size) {
    SkmMappingOperation operation = Operation(change.kind, target);
    const SkmResourceInfo& destination = *request.destination;
    switch (change.kind) {
        case SkmMappingOperation::MapPages:
            operation.map = {.allocation = request.heapAllocation,
                             .allocationOffset = change.page,
                             .rangeAddress = destination.mappedAddress,
                             .rangeSize = AllocationSize(destination),
                             .rangeOffset = change.tile,
                             .size = size,
                             .list = ListOfUpdates,
                             .driverProtection = CachePolicyIndex(destination)};
            break;
        case SkmMappingOperation::UnmapPages:
            operation.unmap = {
                .address = destination.mappedAddress + change.tile, .size = size, .list = ListOfUpdates};
            break;
        default:
            operation.copy = {.source = request.source->mappedAddress + change.page,
                              .size = size,
                              .destination = destination.mappedAddress + change.tile,
                              .list = ListOfCopies};
    }
    return target.callback(target.device, &operation);
}

TileChange WithoutPages(const SkmTileRequest& request, u64 tile) {
    return {request.heapIsPlaceholder ? SkmMappingOperation::MapPages : SkmMappingOperation::UnmapPages, tile,
            tile};
}

// Deals the pages of the request's ranges out to the tiles, in order.
std::vector<TileChange> GivePages(const SkmTileRequest& request, const std::vector<u64>& tiles) {
    std::vector<TileChange> changes;
    auto tile = tiles.begin();
    for (u32 range = 0; range < request.rangeCount; ++range) {
        const u32 flags = request.rangeFlags != nullptr ? request.rangeFlags[range] : 0;
        const u64 firstPage = request.rangeOffsets != nullptr ? request.rangeOffsets[range] : 0;
        const u64 step = (flags & ddi::TileRangeFlags::ReuseSingleTile) != 0 ? 0 : 1;
        u64 left = request.rangeTileCounts != nullptr ? request.rangeTileCounts[range] : tiles.size();
        for (u64 page = firstPage; left != 0 && tile != tiles.end(); --left, page += step, ++tile) {
            if ((flags & ddi::TileRangeFlags::Skip) != 0) continue;
            changes.push_back((flags & ddi::TileRangeFlags::Null) != 0
                                  ? WithoutPages(request, *tile)
                                  : TileChange{SkmMappingOperation::MapPages, *tile, page * TileSize});
        }
    }
    return changes;
}

bool ReachPastHeap(const SkmTileRequest& request, const std::vector<TileChange>& changes) {
    return request.heap != nullptr &&
           std::any_of(changes.begin(), changes.end(), [&](const TileChange& change) {
               return change.kind == SkmMappingOperation::MapPages &&
                      change.page + TileSize > AllocationSize(*request.heap);
           });
}

// Neighbours that continue each other become one operation.
HRESULT CarryAll(const MappingTarget& target, const SkmTileRequest& request,
                 const std::vector<TileChange>& changes) {
    for (std::size_t first = 0; first < changes.size();) {
        std::size_t next = first + 1;
        while (next < changes.size() && changes[next].Continues(changes[first], (next - first) * TileSize))
            ++next;
        const HRESULT result = Carry(target, request, changes[first], (next - first) * TileSize);
        if (Failed(result)) return result;
        first = next;
    }
    return S_OK;
}

}  // namespace

HRESULT ReserveRange(const MappingTarget& target, SkmResourceInfo* layout) {
    return ChangeRange(SkmMappingOperation::ReserveRange, target, layout);
}

HRESULT ReleaseRange(const MappingTarget& target, SkmResourceInfo* layout) {
    return ChangeRange(SkmMappingOperation::ReleaseRange, target, layout);
}

HRESULT UpdateTiles(const MappingTarget& target, const SkmTileRequest& request) {
    const std::vector<u64> tiles =
        TilesOf(*request.destination, request.regionCount, request.starts, request.sizes);
    const std::vector<TileChange> changes = GivePages(request, tiles);
    if (!LieInside(tiles, *request.destination) || ReachPastHeap(request, changes)) return E_INVALIDARG;
    return CarryAll(target, request, changes);
}

HRESULT CopyTiles(const MappingTarget& target, const SkmTileRequest& request) {
    const std::vector<u64> to =
        TilesOf(*request.destination, request.regionCount, request.starts, request.sizes);
    const std::vector<u64> from =
        TilesOf(*request.source, request.regionCount, request.sourceStarts, request.sizes);
    if (to.size() != from.size() || !LieInside(to, *request.destination) ||
        !LieInside(from, *request.source)) {
        return E_INVALIDARG;
    }
    std::vector<TileChange> changes;
    for (std::size_t i = 0; i < to.size(); ++i)
        changes.push_back({SkmMappingOperation::CopyPages, to[i], from[i]});
    return CarryAll(target, request, changes);
}

}  // namespace layout

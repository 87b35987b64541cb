#include "tile_mappings.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <unordered_set>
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

// Walks over the tiles of a resource in their order: x, y, z, mip, slice. The mips of a mip tail share one
// tile.
class TileWalk {
  public:
    TileWalk(const SkmResourceInfo& record, const ddi::TileCoordinate& start)
        : record_(record), surface_(record), at_(start) {}

    bool IsAtEnd() const {
        if (IsBuffer()) return at_.x * TileSize >= GetAllocationSize(record_);
        return Slice() >= std::max(record_.arraySize, 1u);
    }
    bool IsOnATile() const {
        if (IsAtEnd()) return false;
        if (IsBuffer()) return at_.y == 0 && at_.z == 0 && at_.subresource == 0;
        const Extent tiles = surface_.Tiles(Mip());
        return at_.x < tiles.width && at_.y < tiles.height && at_.z < tiles.depth;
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

// Appends the tiles of a box. Its depth counts array slices if the resource is not a volume.
bool AppendBox(std::vector<u64>& offsets, const SkmResourceInfo& record, const ddi::TileCoordinate& start,
               const ddi::TileRegionSize& size) {
    const bool isVolume = Surface(record).IsVolume();
    for (u32 z = 0; z < size.depth; ++z) {
        const u32 subresource = start.subresource + (isVolume ? 0 : z * (record.highestMip + 1));
        for (u32 y = 0; y < size.height; ++y) {
            for (u32 x = 0; x < size.width; ++x) {
                const TileWalk tile(record,
                                    {start.x + x, start.y + y, start.z + (isVolume ? z : 0), subresource});
                if (!tile.IsOnATile()) return false;
                offsets.push_back(tile.Offset());
            }
        }
    }
    return true;
}

// Appends `count` tiles, or all up to the end if there is no count.
bool AppendRun(std::vector<u64>& offsets, const SkmResourceInfo& record, const ddi::TileCoordinate& start,
               std::optional<u32> count) {
    TileWalk tile(record, start);
    for (u32 done = 0; count ? done < *count : !tile.IsAtEnd(); ++done, tile.Advance()) {
        if (!tile.IsOnATile()) return false;
        offsets.push_back(tile.Offset());
    }
    return true;
}

// The places of all tiles that the regions name, in the order in which pages are given to them. Returns
// nothing if one of them does not exist.
std::optional<std::vector<u64>> TilesOf(const SkmResourceInfo& record, u32 regionCount,
                                        const ddi::TileCoordinate* starts, const ddi::TileRegionSize* sizes) {
    std::vector<u64> offsets;
    if (sizes != nullptr && regionCount != 0)
        offsets.reserve(std::min<u64>(sizes[0].tileCount, GetAllocationSize(record) / TileSize));
    for (u32 region = 0; region < regionCount; ++region) {
        const ddi::TileCoordinate start = starts != nullptr ? starts[region] : ddi::TileCoordinate{};
        std::optional<u32> count;
        if (sizes != nullptr || starts != nullptr) count = sizes != nullptr ? sizes[region].tileCount : 1;
        const bool isBox = sizes != nullptr && sizes[region].isBox != 0;
        if (!(isBox ? AppendBox(offsets, record, start, sizes[region])
                    : AppendRun(offsets, record, start, count)))
            return std::nullopt;
    }
    return offsets;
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
                             .rangeSize = GetAllocationSize(destination),
                             .rangeOffset = change.tile,
                             .size = size,
                             .list = ListOfUpdates,
                             .driverProtection = GetCachePolicyIndex(destination)};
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

// Assigns the pages of the request's ranges to the tiles, in order.
std::vector<TileChange> GivePages(const SkmTileRequest& request, const std::vector<u64>& tiles) {
    std::vector<TileChange> changes;
    changes.reserve(tiles.size());
    auto tile = tiles.begin();
    for (u32 range = 0; range < request.rangeCount; ++range) {
        const u32 flags = request.rangeFlags != nullptr ? request.rangeFlags[range] : 0;
        const u64 firstPage = request.rangeOffsets != nullptr ? request.rangeOffsets[range] : 0;
        const u64 step = (flags & ddi::TileRangeFlags::ReuseSingleTile) != 0 ? 0 : 1;
        u64 left = request.rangeTileCounts != nullptr ? request.rangeTileCounts[range] : tiles.size();
        for (u64 page = firstPage; left != 0 && tile != tiles.end(); --left, page += step, ++tile) {
            if ((flags & ddi::TileRangeFlags::Skip) != 0) continue;
            changes.push_back((flags & ddi::TileRangeFlags::Null) != 0
                                  ? TileChange{SkmMappingOperation::UnmapPages, *tile, 0}
                                  : TileChange{SkmMappingOperation::MapPages, *tile, page * TileSize});
        }
    }
    return changes;
}

bool ReachPastHeap(const SkmTileRequest& request, const std::vector<TileChange>& changes) {
    const bool hasPages = !request.heapIsPlaceholder && !request.heapHasNoLayout;
    if (hasPages && request.heap == nullptr) return false;
    const u64 size = hasPages ? GetAllocationSize(*request.heap) : 0;
    return std::any_of(changes.begin(), changes.end(), [&](const TileChange& change) {
        return change.kind == SkmMappingOperation::MapPages && change.page + TileSize > size;
    });
}

// Whether a copy in this order would read a tile that it has already written.
bool OvertakesItself(const std::vector<TileChange>& copies) {
    std::unordered_set<u64> written;
    for (const TileChange& copy : copies) {
        if (written.contains(copy.page)) return true;
        written.insert(copy.tile);
    }
    return false;
}

// Writes the GPU's part of a request into the queue's batch: a register value that no other request has, and
// the flush that discards the old address translations.
bool WriteIntoBatch(const SkmQueueCallbacks& callbacks, void* queue) {
    constexpr u64 GeneralRegisterPair = 0x00002604'00002600;
    static std::atomic<u64> lastRequest;
    return callbacks.Prolog(queue) != 0 &&
           callbacks.WriteRegisters(queue, ++lastRequest, GeneralRegisterPair) != 0 &&
           callbacks.Epilog(queue) != 0;
}

// Carries out all changes. Adjacent ones become a single operation.
HRESULT CarryAll(const MappingTarget& target, const SkmTileRequest& request,
                 const std::vector<TileChange>& changes) {
    void* queue = target.context != nullptr && !changes.empty() ? target.context->queue : nullptr;
    for (std::size_t first = 0; first < changes.size();) {
        std::size_t next = first + 1;
        while (next < changes.size() && changes[next].Continues(changes[first], (next - first) * TileSize))
            ++next;
        const HRESULT result = Carry(target, request, changes[first], (next - first) * TileSize);
        if (Failed(result)) return result;
        first = next;
    }
    return queue == nullptr || WriteIntoBatch(*target.queueCallbacks, queue) ? S_OK : E_OUTOFMEMORY;
}

}  // namespace

HRESULT ReserveRange(const MappingTarget& target, SkmResourceInfo* layout) {
    return ChangeRange(SkmMappingOperation::ReserveRange, target, layout);
}

HRESULT ReleaseRange(const MappingTarget& target, SkmResourceInfo* layout) {
    return ChangeRange(SkmMappingOperation::ReleaseRange, target, layout);
}

HRESULT UpdateTiles(const MappingTarget& target, const SkmTileRequest& request) {
    const auto tiles = TilesOf(*request.destination, request.regionCount, request.starts, request.sizes);
    if (!tiles) return E_INVALIDARG;
    const std::vector<TileChange> changes = GivePages(request, *tiles);
    return ReachPastHeap(request, changes) ? E_INVALIDARG : CarryAll(target, request, changes);
}

HRESULT CopyTiles(const MappingTarget& target, const SkmTileRequest& request) {
    const auto to = TilesOf(*request.destination, request.regionCount, request.starts, request.sizes);
    const auto from = TilesOf(*request.source, request.regionCount, request.sourceStarts, request.sizes);
    if (!to || !from || to->size() != from->size()) return E_INVALIDARG;
    std::vector<TileChange> changes;
    for (std::size_t i = 0; i < to->size(); ++i)
        changes.push_back({SkmMappingOperation::CopyPages, (*to)[i], (*from)[i]});
    if (request.source == request.destination && OvertakesItself(changes)) std::ranges::reverse(changes);
    return CarryAll(target, request, changes);
}

}  // namespace layout

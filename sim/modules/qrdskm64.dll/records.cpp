#include "records.h"

#include <algorithm>
#include <bit>
#include <memory>

#include "control.h"
#include "siblings/skm_allocation.h"
#include "surface.h"

namespace layout {

namespace {

using namespace siblings;
using base::AlignUp;

constexpr u32 Page = 0x1000;
constexpr u32 Page64K = 0x10000;
constexpr u32 Page2M = 0x200000;
constexpr u32 Buffer = 6;
constexpr u32 NoMipTail = 15;

bool IsBuffer(const SkmResourceInfo& record) {
    return record.resourceType == Buffer;
}

i32 ChooseTileMode(const SkmResourceInfo& record) {
    if (IsBuffer(record) || (record.flags2 & SkmFlags2::Linear) != 0) return TileMode::Linear;
    if ((record.flags3 & SkmTiling::Tiles64K) != 0) {
        const i32 first = record.resourceType == 3 ? TileMode::Texture3D64K : TileMode::Texture2D64K;
        return first + std::countr_zero(record.bitsPerElement / 8);
    }
    if ((record.flags3 & SkmTiling::Stencil) != 0) return TileMode::Stencil;
    if ((record.flags3 & SkmTiling::X) != 0) return TileMode::X;
    return TileMode::Y;
}

void LayOutBuffer(SkmResourceInfo& record) {
    const u64 bytes = record.width * std::max(record.bitsPerElement / 8, 1u);
    record.pitch = AlignUp(bytes, 64);
    record.mainSize = AlignUp(bytes, Page);
}

// The compression surface has a 32nd of the pitch and an 8th of the rows. With ClearColorInside, a page with
// the clear color follows it.
void LayOutAuxInside(SkmResourceInfo& record, const Surface& surface) {
    const u32 slices = std::max(record.arraySize, 1u);
    const Tile& tile = TileOf(TileMode::Y);
    record.auxTileMode = TileMode::Y;
    record.auxPitch = AlignUp((surface.Pitch() + 31) / 32, tile.width);
    record.auxArrayPitch = AlignUp((surface.ArrayPitch() + 7) / 8, 4);
    record.planarAuxArrayPitch = record.auxArrayPitch;
    record.colorAuxSize =
        AlignUp(record.auxPitch * AlignUp(record.auxArrayPitch * slices, tile.height), Page);
    if ((record.flags0 & SkmFlags0::ClearColorInside) != 0) record.auxStateSize = Page;
    record.firstAuxSize = record.colorAuxSize + record.auxStateSize;
}

// The GPU has fixed alignments for depth and stencil buffers. All others are in surface states, so they can
// be chosen freely: here they differ from texture to texture.
void ChooseAlignments(SkmResourceInfo& record) {
    constexpr u32 Columns[] = {4, 16, 8}, Rows[] = {8, 4, 4};
    const bool isStencil = (record.flags0 & SkmFlags0::SeparateStencil) != 0;
    u32 columns = 16, rows = isStencil ? 8 : 4;
    if (!isStencil && (record.flags0 & SkmFlags0::Depth) == 0) {
        columns = Columns[record.width % 3];
        rows = Rows[record.height % 3];
    }
    const Format& format = FormatOf(record.format);
    record.horizontalAlignment = columns * format.blockWidth;
    record.verticalAlignment = rows * format.blockHeight;
}

void LayOutTexture(SkmResourceInfo& record) {
    ChooseAlignments(record);
    const Surface surface(record);
    record.pitch = surface.Pitch();
    record.mainSize = AlignUp(surface.Size(), Page);
    if (FormatOf(record.format).planar) record.planeOffset = surface.PlaneTop() * surface.Pitch();
    if (surface.Has64KTiles()) {
        const u32 tail = surface.MipTailStart();
        record.mipTailStart = tail <= record.highestMip ? tail : NoMipTail;
    }
    if ((record.flags1 & SkmFlags1::AuxInside) != 0 && (record.flags0 & SkmFlags0::Compression) != 0)
        LayOutAuxInside(record, surface);
}

void ChooseUnits(SkmResourceInfo& record, u32 baseAlignment) {
    const bool has64KPages = (record.flags3 & SkmTiling::Tiles64K) != 0 ||
                             (record.flags1 & SkmFlags1::MappedByModule) != 0 || baseAlignment >= Page64K;
    const bool isHierarchy = (record.flags0 & SkmFlags0::HierarchicalDepth) != 0;
    record.alignment = std::max({Page, baseAlignment, has64KPages || isHierarchy ? Page64K : 0});
    record.sizeUnit = has64KPages ? Page64K : 0;
    if (control.switches.largePages && (record.flags2 & SkmFlags2::NotCpuVisible) != 0 &&
        record.mainSize >= Page2M) {
        record.sizeUnit = Page2M;
    }
}

// Computes the rest of a record from its description part. Returns false if there can be no such surface.
bool LayOut(SkmResourceInfo& record, u32 baseAlignment) {
    record.bitsPerElement = FormatOf(record.format).bits;
    if (record.bitsPerElement == 0 || record.width == 0 || record.highestMip > 14) return false;
    if ((record.flags2 & SkmFlags2::StandardSwizzle) != 0)
        record.flags3 |= SkmTiling::Y | SkmTiling::Tiles64KMode2;
    const bool has64KTiles = (record.flags3 & SkmTiling::Tiles64K) != 0 && !IsBuffer(record);
    if (has64KTiles && !std::has_single_bit(record.bitsPerElement)) return false;
    if (IsBuffer(record)) record.flags2 |= SkmFlags2::Linear;

    record.tileMode = ChooseTileMode(record);
    if (record.tileMode == TileMode::Y) record.flags3 |= SkmTiling::Y;
    if (IsBuffer(record)) {
        LayOutBuffer(record);
    } else {
        LayOutTexture(record);
    }
    ChooseUnits(record, baseAlignment);
    return true;
}

u32 GetArrayPitch(const SkmResourceInfo* record) {
    return IsBuffer(*record) ? 0 : Surface(*record).ArrayPitch();
}

// The size that is mapped, without the padding of a separate allocation.
u64 MappedSize(const SkmResourceInfo& record) {
    return std::min(AlignUp(record.mainSize, Page64K), GetAllocationSize(record));
}

void QuerySubresourceOffset(const SkmResourceInfo* record, SkmOffsetRequest* request) {
    if (request->kind == SkmOffsetRequest::StandardSwizzleSize) {
        request->offset = MappedSize(*record);
        return;
    }
    if (IsBuffer(*record)) {
        request->tileOffset = request->offset = 0;
        return;
    }
    constexpr u32 Cube = 4;
    const u32 slice = record->resourceType == Cube && request->cubeFace < 6
                          ? request->arraySlice * 6 + request->cubeFace
                          : request->arraySlice;
    const Surface surface(*record);
    const Place place = surface.PlaceOf(slice, request->mip, request->depthSlice, request->plane > 1);
    request->tileOffset = place.tileOffset;
    request->xOffset = place.x;
    request->yOffset = place.y;
    request->arrayElement = place.slice;
    request->offset = place.tileOffset;
    request->rowPitch = record->pitch;
    request->depthPitch = record->pitch * surface.ArrayPitch();
}

bool NextMappingPiece(const SkmResourceInfo* record, SkmMappingPiece* piece) {
    piece->virtualOffset = 0;
    piece->allocationOffset = 0;
    piece->size = MappedSize(*record);
    return false;
}

bool IsRoundedTo64K(const SkmResourceInfo* record) {
    return record->sizeUnit != 0;
}

bool IsRoundedTo2M(const SkmResourceInfo* record) {
    return record->sizeUnit == Page2M;
}

u32 GetMipWidth(const SkmResourceInfo* record, u32 mip) {
    return Surface(*record).Texels(mip).width;
}

u32 GetMipHeight(const SkmResourceInfo* record, u32 mip) {
    return Surface(*record).Texels(mip).height;
}

u32 GetMipDepth(const SkmResourceInfo* record, u32 mip) {
    return Surface(*record).Texels(mip).depth;
}

u32 GetPhysicalMipWidth(const SkmResourceInfo* record, u32 mip) {
    return Surface(*record).Samples(mip).width;
}

u32 GetPhysicalMipHeight(const SkmResourceInfo* record, u32 mip) {
    return Surface(*record).Samples(mip).height;
}

void GetMipPacking(const SkmResourceInfo* record, u32* packedMips, u32* tiles) {
    *packedMips = record->highestMip + 1 - Surface(*record).MipTailStart();
    *tiles = *packedMips != 0 ? 1 : 0;
}

constexpr SkmResourceInfoOperations Operations{.GetArrayPitch = GetArrayPitch,
                                               .QuerySubresourceOffset = QuerySubresourceOffset,
                                               .NextMappingPiece = NextMappingPiece,
                                               .IsRoundedTo64K = IsRoundedTo64K,
                                               .IsRoundedTo2M = IsRoundedTo2M,
                                               .GetMipWidth = GetMipWidth,
                                               .GetMipHeight = GetMipHeight,
                                               .GetMipDepth = GetMipDepth,
                                               .GetPhysicalMipWidth = GetPhysicalMipWidth,
                                               .GetPhysicalMipHeight = GetPhysicalMipHeight,
                                               .GetMipPacking = GetMipPacking};

// Checks a record from private data, which may come from another process.
bool IsPlausible(const SkmResourceInfo& record) {
    constexpr u32 Longest = 16384, MaxSamples = 16;
    constexpr u64 LargestBuffer = u64{1} << 40;
    const bool isSurface = record.resourceType >= 1 && record.resourceType <= 4;
    if (!isSurface && !IsBuffer(record)) return false;
    const u32 samples = std::max(record.sampleCount, 1u);
    return record.width <= (IsBuffer(record) ? LargestBuffer : Longest) && record.height != 0 &&
           record.height <= Longest && record.depth <= Longest && record.arraySize <= Longest &&
           std::has_single_bit(samples) && samples <= MaxSamples && record.alignment <= Page2M;
}

}  // namespace

SkmResourceInfo* CreateRecord(SkmClient* client, const SkmContext* context,
                              const SkmLayoutDescription& description) {
    auto record = std::make_unique<SkmResourceInfo>();
    record->operations = &Operations;
    record->resourceType = description.resourceType;
    record->format = description.format;
    record->flags0 = description.flags0;
    record->flags1 = description.flags1;
    record->flags2 = description.flags2;
    record->flags3 = description.flags3;
    record->width = description.width;
    record->height = description.height;
    record->depth = description.depth;
    record->highestMip = description.highestMip;
    record->arraySize = description.arraySize;
    record->usage = description.usage;
    record->video = description.video;
    record->samplePattern = description.samplePattern;
    record->sampleCount = description.sampleCount;
    record->systemMemory = description.systemMemory;
    record->context = context;
    record->client = client;
    if (!LayOut(*record, description.baseAlignment)) return nullptr;
    ++control.alive.layouts;
    return record.release();
}

SkmResourceInfo* OpenRecord(SkmClient* client, const SkmContext* context, const void* privateData) {
    auto record = std::make_unique<SkmResourceInfo>(base::Load<SkmResourceInfo>(privateData));
    if (!IsPlausible(*record)) return nullptr;
    record->operations = &Operations;
    record->context = context;
    record->client = client;
    record->systemMemory = 0;
    record->mappedAddress = 0;
    if (!LayOut(*record, record->alignment)) return nullptr;
    ++control.alive.layouts;
    return record.release();
}

void DestroyRecord(SkmResourceInfo* record) {
    if (record == nullptr) return;
    --control.alive.layouts;
    delete record;
}

}  // namespace layout

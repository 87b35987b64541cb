#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "core/memory_layout_module.h"
#include "siblings/skm_allocation.h"
#include "sim/front_end.h"
#include "sim/machine.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/runtime/runtime.h"

namespace {

using namespace siblings;

// Uses the memory-layout module through an adapter's client, which is created from the simulated front end's
// block.
class MemoryLayoutTest : public testing::Test {
  protected:
    ~MemoryLayoutTest() override {
        module.reset();
        EXPECT_EQ(control.alive.Total(), 0);
        control.Reset();
    }

    OwnedLayout Create(const SkmLayoutDescription& description) { return CreateLayout(*client, description); }

    sim::Machine machine;
    sim::MemoryLayoutControl& control = sim::MemoryLayout();
    sim::FrontEnd frontEnd;
    std::optional<BRIVO::MemoryLayoutModule> module{frontEnd.Block()};
    SkmClient* client = module->Client();
};

constexpr u32 Rgba8 = 126;
constexpr u32 Rgba32 = 199;
constexpr u32 Bc1 = 320;
constexpr u32 Nv12 = 349;
constexpr u32 Byte = 325;
constexpr u32 Tiles64K = 0x280;

SkmLayoutDescription Texture(u32 type, u32 format, u32 width, u32 height, u32 depth = 1, u32 mips = 1,
                             u32 slices = 1) {
    return {.resourceType = type,
            .format = format,
            .sampleCount = 1,
            .width = width,
            .height = height,
            .depth = depth,
            .highestMip = mips - 1,
            .arraySize = slices};
}

SkmLayoutDescription With(SkmLayoutDescription description, u32 flags0, u32 flags1, u32 flags2, u32 flags3,
                          u32 samples = 1) {
    description.flags0 = flags0;
    description.flags1 = flags1;
    description.flags2 = flags2;
    description.flags3 = flags3;
    description.sampleCount = samples;
    return description;
}

struct TileShape {
    u32 width, height, depth;
};

struct LayoutCase {
    const char* name;
    SkmLayoutDescription description;
    TileShape tile;
    u32 pitch;
    u32 arrayPitch;
    u32 rows;  // of all slices
    u32 alignment = 4096;
    u32 mipTailStart = 0;
};

// clang-format off
const LayoutCase Cases[] = {
    {"tiled", Texture(2, Rgba8, 1000, 100), {128, 32, 1}, 4096, 100, 128},
    {"linear", With(Texture(2, Rgba8, 250, 3), 0, 0, SkmFlags2::Linear, 0), {64, 1, 1}, 1024, 8, 8},
    {"mips and slices", Texture(2, Rgba8, 64, 64, 1, 7, 3), {128, 32, 1}, 256, 132, 416},
    {"blocks", Texture(2, Bc1, 250, 250, 1, 8), {128, 32, 1}, 512, 136, 160},
    {"two planes", Texture(2, Nv12, 256, 100), {128, 32, 1}, 256, 256, 256},
    {"volume", Texture(3, Rgba8, 32, 32, 5, 6), {128, 32, 1}, 128, 68, 352},
    {"4 samples", With(Texture(2, Rgba8, 32, 32), 0, 0, 0, 0, 4), {128, 32, 1}, 128, 32, 128},
    {"4 depth samples", With(Texture(2, Rgba8, 32, 32), SkmFlags0::Depth, 0, 0, 0, 4), {128, 32, 1}, 256, 64, 64},
    {"stencil", With(Texture(2, Byte, 100, 100), SkmFlags0::SeparateStencil, 0, 0, SkmTiling::Stencil), {64, 64, 1}, 128, 104, 128},
    {"hierarchical depth", With(Texture(2, Byte, 1920, 1080), 0x440, 0, 0, 0), {128, 32, 1}, 256, 272, 288, 65536},
    {"64 KiB tiles", With(Texture(2, Rgba8, 300, 300, 1, 9), 0, 0, 0, Tiles64K), {512, 128, 1}, 1536, 896, 896, 65536, 3},
    {"large texels", With(Texture(2, Rgba32, 128, 64, 1, 8, 2), 0, 0, 0, Tiles64K), {1024, 64, 1}, 2048, 192, 384, 65536, 2},
    {"blocks in a mip tail", With(Texture(2, Bc1, 256, 128, 1, 9), 0, 0, 0, Tiles64K), {1024, 64, 1}, 1024, 64, 64, 65536, 0},
    {"volume in 64 KiB tiles", With(Texture(3, Rgba8, 40, 40, 40, 6), 0, 0, 0, Tiles64K), {128, 32, 16}, 256, 128, 128 * 48, 65536, 2},
};
// clang-format on

TEST_F(MemoryLayoutTest, LayoutsFollowTheRules) {
    for (const LayoutCase& expected : Cases) {
        SCOPED_TRACE(expected.name);
        const OwnedLayout layout = Create(expected.description);
        EXPECT_EQ(layout->pitch, expected.pitch);
        EXPECT_EQ(layout->operations->GetArrayPitch(layout.get()), expected.arrayPitch);
        EXPECT_EQ(layout->mainSize, u64{expected.pitch} * expected.rows);
        EXPECT_EQ(layout->alignment, expected.alignment);
        EXPECT_EQ(layout->mipTailStart, expected.mipTailStart);
        EXPECT_EQ(client->operations->GetPlatform(client)->tileModes[layout->tileMode].rowUnit,
                  layout->tileMode == 0 ? 0 : expected.tile.width);
    }
}

// The bytes of a surface that subresources have taken, addressed as the GPU does it.
class TakenBytes {
  public:
    TakenBytes(const SkmResourceInfo& layout, const TileShape& tile)
        : layout_(layout), tile_(tile), taken_(layout.mainSize) {}

    void Take(const SkmOffsetRequest& place, u32 bytesPerRow, u32 rows) {
        for (u32 y = place.yOffset; y < place.yOffset + rows; ++y) {
            for (u32 x = place.xOffset; x < place.xOffset + bytesPerRow; ++x) {
                const u64 at = place.tileOffset + OffsetOf(x, y, place.arrayElement);
                conflicts += at >= taken_.size() || taken_[at];
                if (at < taken_.size()) taken_[at] = true;
            }
        }
    }
    u64 conflicts = 0;

  private:
    u64 OffsetOf(u32 x, u32 y, u32 slice) const {
        const u64 tile = u64{y / tile_.height} * (layout_.pitch / tile_.width) + x / tile_.width;
        const u64 row = (tile * tile_.depth + slice) * tile_.height + y % tile_.height;
        return row * tile_.width + x % tile_.width;
    }

    const SkmResourceInfo& layout_;
    TileShape tile_;
    std::vector<bool> taken_;
};

TEST_F(MemoryLayoutTest, SubresourcesShareNoMemory) {
    for (const LayoutCase& test : Cases) {
        if (test.description.sampleCount > 1 || (test.description.flags0 & SkmFlags0::Depth) != 0) continue;
        SCOPED_TRACE(test.name);
        const OwnedLayout layout = Create(test.description);
        const SkmResourceInfoOperations& operations = *layout->operations;
        const u32 block = layout->format == Bc1 ? 4 : 1;
        TakenBytes bytes(*layout, test.tile);
        const auto take = [&](u32 slice, u32 mip, u32 depthSlice, u32 plane) {
            SkmOffsetRequest place{.kind = SkmOffsetRequest::SubresourcePlacement,
                                   .arraySlice = slice,
                                   .mip = mip,
                                   .depthSlice = depthSlice,
                                   .cubeFace = SkmOffsetRequest::NoCubeFace,
                                   .plane = plane};
            operations.QuerySubresourceOffset(layout.get(), &place);
            const u32 columns = (operations.GetMipWidth(layout.get(), mip) + block - 1) / block;
            const u32 rows = (operations.GetMipHeight(layout.get(), mip) + block - 1) / block;
            bytes.Take(place, columns * layout->bitsPerElement / 8, rows);
        };
        for (u32 slice = 0; slice < layout->arraySize; ++slice) {
            for (u32 mip = 0; mip <= layout->highestMip; ++mip) {
                for (u32 z = 0; z < operations.GetMipDepth(layout.get(), mip); ++z) take(slice, mip, z, 0);
                if (layout->format == Nv12) take(slice, mip, 0, 2);
            }
        }
        EXPECT_EQ(bytes.conflicts, 0u);
    }
}

TEST_F(MemoryLayoutTest, BuffersTakeWholePages) {
    SkmLayoutDescription description = Texture(6, Byte, 4097, 1);
    OwnedLayout buffer = Create(description);
    EXPECT_EQ(GetAllocationSize(*buffer), 8192u);
    EXPECT_EQ(buffer->flags2 & SkmFlags2::Linear, SkmFlags2::Linear);
    description.baseAlignment = 0x10000;
    EXPECT_EQ(GetAllocationSize(*Create(description)), 65536u);

    control.switches.largePages = true;
    description.width = 0x200001;
    description.flags2 = SkmFlags2::NotCpuVisible;
    EXPECT_EQ(GetAllocationSize(*Create(description)), 0x400000u);
}

TEST_F(MemoryLayoutTest, CompressionInsideFollowsTheMainSurface) {
    SkmLayoutDescription description = Texture(2, Rgba8, 1920, 1080);
    description.flags0 = SkmFlags0::Compression | SkmFlags0::ClearColorInside;
    description.flags1 = SkmFlags1::AuxInside;
    const OwnedLayout layout = Create(description);
    EXPECT_EQ(layout->mainSize, 7680u * 1088);
    EXPECT_EQ(layout->auxPitch, 256u);
    EXPECT_EQ(layout->auxArrayPitch, 136u);
    EXPECT_EQ(layout->colorAuxSize, 256u * 160);
    EXPECT_EQ(layout->auxStateSize, 4096u);
    EXPECT_EQ(layout->firstAuxSize, 256u * 160 + 4096);
}

TEST_F(MemoryLayoutTest, WhatCannotBeLaidOutHasNoRecord) {
    EXPECT_THROW(Create(Texture(2, 1, 4, 4)), BRIVO::Exception) << "no such format";
    EXPECT_THROW(Create(Texture(2, Rgba8, 0, 4)), BRIVO::Exception);
    EXPECT_THROW(Create(With(Texture(2, 331, 4, 4), 0, 0, 0, Tiles64K)), BRIVO::Exception) << "96-bit texels";
    control.FailCall(2);
    Create(Texture(2, Rgba8, 4, 4));
    EXPECT_THROW(Create(Texture(2, Rgba8, 4, 4)), BRIVO::Exception);
    Create(Texture(2, Rgba8, 4, 4));
}

TEST_F(MemoryLayoutTest, RecordsSurviveTheWayThroughTheRuntime) {
    const OwnedLayout layout = Create(With(Texture(2, Rgba8, 300, 300, 1, 9, 2), 0, 0, 0, Tiles64K));
    std::vector<u8> privateData(sizeof(SkmResourceInfo));
    std::memcpy(privateData.data(), layout.get(), privateData.size());
    const OwnedLayout opened(client->operations->OpenLayout(client, privateData.data(), nullptr));
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->mainSize, layout->mainSize);
    EXPECT_EQ(opened->operations->GetArrayPitch(opened.get()),
              layout->operations->GetArrayPitch(layout.get()));

    for (const std::size_t field :
         {offsetof(SkmResourceInfo, resourceType), offsetof(SkmResourceInfo, format),
          offsetof(SkmResourceInfo, width), offsetof(SkmResourceInfo, height),
          offsetof(SkmResourceInfo, highestMip), offsetof(SkmResourceInfo, arraySize),
          offsetof(SkmResourceInfo, sampleCount)}) {
        std::vector<u8> damaged = privateData;
        base::Store<u32>(damaged.data(), field, 0xFFFF);
        EXPECT_EQ(client->operations->OpenLayout(client, damaged.data(), nullptr), nullptr) << field;
    }
}

// Reserved resources

// Carries out reservations and keeps the other operations.
struct Mapper {
    std::vector<SkmMappingOperation> operations;
    static HRESULT Carry(void* mapper, SkmMappingOperation* operation) {
        EXPECT_EQ(operation->version, SkmMappingOperation::Version);
        EXPECT_EQ(operation->code, SkmMappingOperation::Code);
        if (operation->kind == SkmMappingOperation::ReserveRange) {
            operation->range.layout->mappedAddress = 0x100000000;
        } else {
            static_cast<Mapper*>(mapper)->operations.push_back(*operation);
        }
        return S_OK;
    }
};

class TileMappingTest : public MemoryLayoutTest {
  protected:
    void SetUp() override {
        // Each of the two slices has mips of 3 x 3, 2 x 2 and 1 x 1 tiles, and a mip tail.
        texture =
            Create(With(Texture(2, Rgba8, 300, 300, 1, 9, 2), 0, SkmFlags1::MappedByModule, 0, Tiles64K));
        ASSERT_TRUE(client->operations->MapReserved(client, 0, &mapper, nullptr, nullptr, texture.get(),
                                                    Mapper::Carry, 0));
        request.destination = texture.get();
        request.regionCount = 1;
        request.heapAllocation = 7;
    }
    HRESULT Update() {
        mapper.operations.clear();
        return client->operations->UpdateTileMappings(client, 0, &mapper, &request, 1, nullptr, nullptr,
                                                      Mapper::Carry, nullptr, 0, 0);
    }

    Mapper mapper;
    OwnedLayout texture;
    SkmTileRequest request{};
};

TEST_F(TileMappingTest, PagesAreDealtOutInTheOrderOfTheTiles) {
    const ddi::TileCoordinate starts[] = {{1, 1, 0, 0}, {0, 0, 0, 3}};
    const ddi::TileRegionSize sizes[] = {{.tileCount = 4, .isBox = 1, .width = 2, .height = 2, .depth = 1},
                                         {.tileCount = 2}};
    const u32 flags[] = {0, ddi::TileRangeFlags::Null, 0, ddi::TileRangeFlags::Skip};
    const u32 offsets[] = {10, 0, 20, 0};
    const u32 counts[] = {3, 1, 1, 1};
    request.regionCount = 2;
    request.starts = starts;
    request.sizes = sizes;
    request.rangeCount = 4;
    request.rangeFlags = flags;
    request.rangeOffsets = offsets;
    request.rangeTileCounts = counts;
    ASSERT_EQ(Update(), S_OK);

    constexpr u64 Tile = 0x10000;
    ASSERT_EQ(mapper.operations.size(), 4u);
    const auto expectMapping = [&](std::size_t index, u64 tile, u64 page, u64 count) {
        const auto& map = mapper.operations[index].map;
        EXPECT_EQ(mapper.operations[index].kind, SkmMappingOperation::MapPages);
        EXPECT_EQ(map.allocation, 7u);
        EXPECT_EQ(map.rangeAddress, 0x100000000u);
        EXPECT_EQ(map.rangeOffset, tile * Tile);
        EXPECT_EQ(map.allocationOffset, page * Tile);
        EXPECT_EQ(map.size, count * Tile);
    };
    expectMapping(0, 4, 10, 2);
    expectMapping(1, 7, 12, 1);
    EXPECT_EQ(mapper.operations[2].kind, SkmMappingOperation::UnmapPages);
    EXPECT_EQ(mapper.operations[2].unmap.address, 0x100000000 + 8 * Tile);
    expectMapping(3, 18, 20, 1);
}

TEST_F(TileMappingTest, AllTilesLoseTheirPagesAndCopiesFollowTheTiles) {
    const u32 flags = ddi::TileRangeFlags::Null;
    request.rangeCount = 1;
    request.rangeFlags = &flags;
    request.heapIsPlaceholder = true;
    ASSERT_EQ(Update(), S_OK);
    u64 unmapped = 0;
    for (const SkmMappingOperation& operation : mapper.operations) {
        EXPECT_EQ(operation.kind, SkmMappingOperation::UnmapPages);
        unmapped += operation.unmap.size;
    }
    EXPECT_EQ(unmapped, 2 * (9 + 4 + 1 + 1) * u64{0x10000});

    const ddi::TileCoordinate start{0, 0, 0, 1};
    const ddi::TileCoordinate from{1, 2, 0, 0};
    request = {.destination = texture.get(),
               .source = texture.get(),
               .regionCount = 1,
               .starts = &start,
               .sourceStarts = &from};
    ASSERT_EQ(Update(), S_OK);
    ASSERT_EQ(mapper.operations.size(), 1u);
    EXPECT_EQ(mapper.operations[0].copy.source, 0x100000000 + 7 * u64{0x10000});
    EXPECT_EQ(mapper.operations[0].copy.destination, 0x100000000 + 9 * u64{0x10000});
}

TEST_F(TileMappingTest, PagesOutsideTheHeapAndTilesOutsideTheTextureAreRefused) {
    const OwnedLayout heap = Create(Texture(6, Byte, 0x20000, 1));
    const u32 offset = 1;
    const ddi::TileCoordinate start{};
    ddi::TileRegionSize size{.tileCount = 2};
    request.starts = &start;
    request.sizes = &size;
    request.rangeCount = 1;
    request.rangeOffsets = &offset;
    request.heap = heap.get();
    EXPECT_EQ(Update(), E_INVALIDARG);
    size.tileCount = 1;
    EXPECT_EQ(Update(), S_OK);
    size = {.tileCount = 1, .isBox = 1, .width = 1, .height = 20, .depth = 1};
    request.heap = nullptr;
    EXPECT_EQ(Update(), E_INVALIDARG);
    EXPECT_TRUE(mapper.operations.empty());
}

// Devices

TEST_F(MemoryLayoutTest, ADeviceGetsDisjointWindowsAndATranslationTable) {
    sim::Runtime runtime;
    const u64 handle = runtime.NewHandle();
    ddi::CreatePagingQueueArguments queue{};
    ASSERT_EQ(runtime.kernelCallbacks.CreatePagingQueue(handle, &queue), S_OK);
    SkmDeviceBinding binding{
        .runtimeDevice = handle, .pagingQueue = queue.pagingQueue, .pagingFence = queue.fence};
    binding.ReserveGpuAddress = runtime.kernelCallbacks.ReserveGpuAddress;
    binding.FreeGpuAddress = runtime.kernelCallbacks.FreeGpuAddress;
    SkmBindDescription description{.binding = &binding};
    client->operations->BindDevice(client, &description);

    ddi::FrontEndAdapterBlock& block = frontEnd.Block();
    std::memcpy(reinterpret_cast<u8*>(&block) + ddi::AddressSpaceOffset, description.addressSpace,
                ddi::AddressSpaceSize);
    std::vector<ddi::AddressWindow> windows{block.resourceWindow, block.resourceWindow64K,
                                            block.reservedResourceWindow, block.internalBufferWindow,
                                            block.dynamicStateWindow};
    std::sort(windows.begin(), windows.end(), [](auto& a, auto& b) { return a.base < b.base; });
    for (std::size_t i = 0; i < windows.size(); ++i) {
        EXPECT_LT(windows[i].base, windows[i].end);
        EXPECT_GE(windows[i].base, i > 0 ? windows[i - 1].end : 1);
    }

    const SkmQueueCallbacks callbacks{};
    SkmTranslationTable* table = client->operations->CreateTranslationTable(client, &callbacks, 3);
    ASSERT_NE(table, nullptr);
    const ddi::AddressWindow window = block.reservedResourceWindow;
    SkmReserveRangeRequest request{.pagingQueue = queue.pagingQueue,
                                   .minimum = window.base,
                                   .maximum = window.end,
                                   .size = 0x20000,
                                   .reservationType = 1};
    ASSERT_EQ(table->operations->ReserveRange(table, nullptr, &request, 1), S_OK);
    EXPECT_GE(request.address, window.base);
    EXPECT_EQ(control.alive.ranges, 1);
    const SkmReleaseRangeRequest release{.address = request.address, .size = request.size};
    EXPECT_EQ(table->operations->ReleaseRange(table, &release, 1), S_OK);
    client->operations->DestroyTranslationTable(client, table);
    const ddi::DestroyPagingQueueArguments destroy{queue.pagingQueue};
    runtime.kernelCallbacks.DestroyPagingQueue(handle, &destroy);
    EXPECT_EQ(runtime.Alive(), "");
    EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
}

}  // namespace

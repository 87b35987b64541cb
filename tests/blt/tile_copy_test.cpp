#include "blt/tiles.h"
#include "cmdlist/transfer/recorder.h"
#include "ddi/tiles.h"
#include "tests/blt/model_test.h"
#include "tests/predicates.h"

namespace sim {
namespace {

using Flags = ddi::TileCopyFlags;

constexpr u32 TileSize = 0x10000, Large = TextureLayout::Undefined64K, Target = ResourceFlags::RenderTarget;

class TileCopies : public ModelTest {
  protected:
    // Copies the region out of one texture, and other bytes into the same tiles of a second.
    void ExpectTiles(const TextureShape& shape, const TileExtent& tileShape, const ddi::TileRegionSize& size,
                     const std::vector<ddi::TileCoordinate>& tiles) {
        constexpr u32 Offset = 512;
        resources.clear();
        const CommandList list = NewList();
        for (const u32 flags : {Flags::ToTiles, Flags::ToBuffer}) {
            ModelResource &texture = NewTexture(shape), &buffer = NewBuffer((tiles.size() + 1) * TileSize);
            list.Call(slot::CopyTiles, texture.Handle(), &tiles.front(), &size, buffer.Handle(), Offset,
                      flags);
            for (u32 i = 0; i < tiles.size(); ++i)
                CopyTileInModel(texture, tileShape, tiles[i], buffer[0].At(Offset + i * TileSize), flags);
        }
        RunAndCompare(list);
    }
};

TEST_F(TileCopies, HaveTheStandardShapes) {
    const struct {
        TextureShape texture;
        TileExtent tile;
        ddi::TileCoordinate place;
    } cases[] = {
        {{Format::R8_UNORM, 512, 256, 1, 1, Large}, {256, 256, 1}, {1, 0}},
        {{Format::R16_FLOAT, 256, 256, 1, 1, Large}, {256, 128, 1}, {0, 1}},
        {{Format::R32_UINT, 256, 257, 2, 2, Large}, {128, 128, 1}, {0, 0, 0, 3}},
        {{Format::R32G32B32A32_FLOAT, 128, 128, 1, 1, TextureLayout::Standard64K}, {64, 64, 1}, {1, 1}},
        {{Format::BC1_UNORM, 1024, 256, 1, 1, Large}, {128, 64, 1}, {1, 0}},
        {{Format::D32_FLOAT_S8X24_UINT, 256, 128, 1, 1, Large, ResourceFlags::DepthStencil},
         {128, 128, 1},
         {1, 0}},
        {{Format::NV12, 512, 256, 1, 1, Large}, {256, 256, 1}, {1, 0}},
        {{Format::NV12, 512, 512, 1, 1, Large}, {256, 128, 1}, {0, 1, 0, 1}},
        {{Format::P010, 512, 256, 1, 1, TextureLayout::Standard64K}, {128, 128, 1}, {1, 0, 0, 1}},
        {TextureShape{Format::R32G32_UINT, 16384, 1, 2, 1, Large}.As(ddi::ResourceDimension::Texture1D),
         {8192, 1, 1},
         {1, 0, 0, 1}},
        {{Format::R32_UINT, 128, 128, 1, 1, Large, Target, 2}, {64, 128, 1}, {1, 0}},
        {{Format::R32G32_UINT, 64, 64, 2, 1, Large, Target, 4}, {64, 32, 1}, {0, 1, 0, 1}},
        {{Format::R32_FLOAT, 64, 64, 1, 1, Large, Target, 8}, {32, 64, 1}, {1, 0}},
        {{Format::R16_UINT, 64, 64, 1, 1, Large, Target, 16}, {64, 32, 1}, {0, 1}},
        {TextureShape{Format::R8_UINT, 64, 32, 64, 1, Large}.AsVolume(), {64, 32, 32}, {0, 0, 1}},
        {TextureShape{Format::R32_UINT, 64, 64, 32, 2, Large}.AsVolume(), {32, 32, 16}, {0, 0, 0, 1}},
        {TextureShape{Format::BC3_UNORM, 128, 64, 32, 1, Large}.AsVolume(), {16, 16, 16}, {1, 0, 1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        ExpectTiles(test.texture, test.tile, {.tileCount = 1}, {test.place});
    }
}

TEST_F(TileCopies, CopyRunsAndBoxesOfTiles) {
    const TextureShape array{Format::R32G32B32A32_UINT, 128, 128, 2, 2, Large};
    const TileExtent tile{64, 64, 1};
    ExpectTiles(array, tile, {.tileCount = 5}, {{1, 0}, {0, 1}, {1, 1}, {0, 0, 0, 1}, {0, 0, 0, 2}});
    ExpectTiles(array, tile, {.tileCount = 1000}, {{1, 1, 0, 2}, {0, 0, 0, 3}});
    ExpectTiles(array, tile, {4, true, 1, 2, 2}, {{1, 0}, {1, 1}, {1, 0, 0, 2}, {1, 1, 0, 2}});

    const TextureShape volume = TextureShape{Format::R32G32B32A32_UINT, 32, 32, 32, 1, Large}.AsVolume();
    ExpectTiles(volume, {16, 16, 16}, {.tileCount = 3}, {{1, 1, 0}, {0, 0, 1}, {1, 0, 1}});
    ExpectTiles(volume, {16, 16, 16}, {4, true, 2, 1, 2}, {{0, 1, 0}, {1, 1, 0}, {0, 1, 1}, {1, 1, 1}});
}

TEST_F(TileCopies, RestoreTilesAtTheEdgeUnchanged) {
    const TextureShape shape{Format::R32_UINT, 130, 200, 2, 4, Large};  // the last two mips share a tile
    ModelResource &source = NewTexture(shape), &destination = NewTexture(shape);
    const Resource buffer(app->device, DescribeBuffer(14 * TileSize));
    const ddi::TileCoordinate start{};
    const ddi::TileRegionSize all{.tileCount = 14};
    const CommandList list = NewList();
    list.Call(slot::CopyTiles, source.Handle(), &start, &all, buffer.Handle(), 0, Flags::ToBuffer);
    list.Call(slot::CopyTiles, destination.Handle(), &start, &all, buffer.Handle(), 0, Flags::ToTiles);
    Run(list);
    for (u32 i = 0; i < source.subresources.size(); ++i) destination[i].bytes = source[i].bytes;
    EXPECT_EQ(ReadBackDifference(*app, destination), "");
    EXPECT_EQ(source.FirstDifference(), "");
}

// The tiles are mapped in reverse order, every other one to nothing. An ordinary texture gets the same calls,
// and then has in each tile what the heap should have.
TEST_F(TileCopies, OfReservedTexturesGoWhereTheTilesAreMapped) {
    constexpr u32 Tiles = 8;
    const TextureShape shapes[] = {{Format::R32_UINT, 256, 256, 2, 1, Large},
                                   {Format::BC1_UNORM, 2048, 512, 1, 1, Large},
                                   {Format::R32_UINT, 256, 128, 1, 1, Large, Target, 4},
                                   {Format::D32_FLOAT, 512, 256, 1, 1, Large, ResourceFlags::DepthStencil},
                                   TextureShape{Format::R32_UINT, 64, 64, 32, 1, Large}.AsVolume()};
    const ddi::TileCoordinate start{};
    const ddi::TileRegionSize all{.tileCount = Tiles};
    std::vector<u32> flags, heapTiles, counts(Tiles, 1);
    for (u32 tile = 0; tile < Tiles; ++tile) {
        flags.push_back(tile % 2 == 0 ? ddi::TileRangeFlags::Null : 0);
        heapTiles.push_back(Tiles - 1 - tile);
    }
    for (const TextureShape& shape : shapes) {
        SCOPED_TRACE(&shape - shapes);
        resources.clear();
        ModelResource &heap = NewBuffer(Tiles * TileSize), &upload = NewBuffer(Tiles * TileSize),
                      &download = NewBuffer(Tiles * TileSize);
        const Resource reserved(app->device, shape.Description(), Resource::Reserved{});
        const Resource ordinary(app->device, shape.Description());
        app->queue.Call(slot::UpdateTileMappings, reserved.Handle(), 1, &start, &all, heap.resource.Heap(),
                        Tiles, flags.data(), heapTiles.data(), counts.data(), 0);
        const CommandList list = NewList();
        for (const Resource* texture : {&reserved, &ordinary})
            list.Call(slot::CopyTiles, texture->Handle(), &start, &all, upload.Handle(), 0, Flags::ToTiles);
        list.Call(slot::CopyTiles, reserved.Handle(), &start, &all, download.Handle(), 0, Flags::ToBuffer);
        Run(list);

        std::ranges::fill(download[0].bytes, 0);
        for (u32 tile = 1; tile < Tiles; tile += 2) {
            std::copy_n(upload[0].At(tile * TileSize), TileSize, download[0].At(tile * TileSize));
            runtime.kernel.Read(ordinary.GpuAddress() + tile * TileSize,
                                heap[0].At(heapTiles[tile] * TileSize), TileSize);
        }
        ExpectModels();
    }
}

TEST_F(TileCopies, OfADepthBufferSeeItsFastClear) {
    using State = ddi::ResourceState;
    const TextureShape shape{Format::D32_FLOAT, 128, 128, 1, 1, Large, ResourceFlags::DepthStencil};
    const ddi::TileCoordinate start{};
    const ddi::TileRegionSize one{.tileCount = 1};
    ModelResource &heap = NewBuffer(TileSize), &buffer = NewBuffer(TileSize);
    const Resource depth(app->device, shape.Description(), Resource::Reserved{});
    MapTiles(app->queue, depth, heap.resource);
    const CommandList list = NewList();
    Transition(list, depth, State::Common, State::DepthWrite);
    ClearDepth(app->device, list, {depth}, ddi::ClearFlags::Depth, 1, 0);
    Transition(list, depth, State::DepthWrite, State::CopySource);
    list.Call(slot::CopyTiles, depth.Handle(), &start, &one, buffer.Handle(), 0, Flags::ToBuffer);
    Run(list);
    for (u32 offset = 0; offset < TileSize; offset += 4) base::Store<f32>(buffer[0].At(offset), 0, 1);
    EXPECT_EQ(buffer.FirstDifference(), "");
}

// Both textures have the same tile, and are in the common state when the other one is used.
TEST_F(TileCopies, ADepthBufferInheritsWhatAnotherLeftInItsTiles) {
    using State = ddi::ResourceState;
    const TextureShape shape{Format::D32_FLOAT, 128, 128, 1, 1, Large, ResourceFlags::DepthStencil};
    ModelResource &heap = NewBuffer(TileSize), &buffer = NewBuffer(TileSize);
    const Resource heir(app->device, shape.Description(), Resource::Reserved{}),
        writer(app->device, shape.Description(), Resource::Reserved{});
    const CommandList list = NewList();
    for (const Resource* depth : {&heir, &writer}) {
        MapTiles(app->queue, *depth, heap.resource);
        Transition(list, *depth, State::Common, State::DepthWrite);
        ClearDepth(app->device, list, {*depth}, ddi::ClearFlags::Depth, depth == &heir ? 0.25f : 1.0f, 0);
        Transition(list, *depth, State::DepthWrite, State::Common);
        const ddi::ResourceBarrier aliasing{.type = ddi::BarrierType::Ranged, .rangeEnd = ~u64{0}};
        list.Call(slot::ResourceBarrier, 1, &aliasing);
    }
    Transition(list, heir, State::Common, State::CopySource);
    const ddi::Footprint rows{Format::R32_TYPELESS, 128, 128, 1, 512, TileSize};
    const ddi::BufferPlacement to{buffer.Handle(), 0}, from{heir.Handle(), 0};
    list.Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::PlacedFootprint, &rows}, 0, 0, 0, &from,
              {ddi::CopyKind::Subresource, nullptr}, nullptr);
    Run(list);
    EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
    for (u32 offset = 0; offset < TileSize; offset += 4) base::Store<f32>(buffer[0].At(offset), 0, 1);
    EXPECT_EQ(buffer.FirstDifference(), "");
}

TEST_F(TileCopies, ObeyThePredicate) {
    const Predicates predicates(app->device);
    ModelResource &texture = NewTexture({Format::R32_UINT, 256, 128, 1, 1, Large}),
                  &tiled = NewBuffer(2 * TileSize), &buffer = NewBuffer(TileSize);
    const ddi::TileRegionSize one{.tileCount = 1};
    const CommandList list = NewList();
    for (const u32 column : {0, 1}) {
        const ddi::TileCoordinate tile{column};
        predicates.Set(list, column == 1);
        for (ModelResource* resource : {&texture, &tiled})
            list.Call(slot::CopyTiles, resource->Handle(), &tile, &one, buffer.Handle(), 0, Flags::ToTiles);
    }
    CopyTileInModel(texture, {128, 128, 1}, {1}, buffer[0].At(0), Flags::ToTiles);
    std::copy_n(buffer[0].At(0), TileSize, tiled[0].At(TileSize));
    RunAndCompare(list);
}

// CopyTiles passes only single tiles to the builder, so the test calls the builder itself.
TEST_F(TileCopies, OfARegionCopyAllItsTiles) {
    using BRIVO::ObjectFromHandle;
    ModelResource &volume = NewTexture(TextureShape{Format::R32_UINT, 96, 64, 16, 1, Large}.AsVolume()),
                  &buffer = NewBuffer(2 * TileSize);
    const BRIVO::CopySurface surface(ObjectFromHandle<BRIVO::Resource>(volume.Handle()), 0);
    const BRIVO::StandardTileShape shape = *ComputeStandardTileShape(surface);
    const CommandList list = NewList();
    auto package = BeginBuiltIn(ObjectFromHandle<BRIVO::CommandList>(list.Handle()));
    BuildCopyTilesKernelArgs({surface,
                              shape,
                              {.column = 1, .row = 1, .layer = 0, .tileCount = 2},
                              ObjectFromHandle<BRIVO::Resource>(buffer.Handle()),
                              0,
                              *BuildFootprintLayout(surface, shape),
                              BRIVO::CopyRole::Source},
                             package);
    for (const u32 tile : {0, 1})
        CopyTileInModel(volume, {32, 32, 16}, {1 + tile, 1}, buffer[0].At(tile * TileSize), Flags::ToBuffer);
    RunAndCompare(list);
}

TEST_F(TileCopies, OfBuffersEndWithTheBuffer) {
    ModelResource &tiled = NewBuffer(2 * TileSize + 100), &linear = NewBuffer(5 * TileSize);
    const ddi::TileCoordinate first{}, second{.x = 1};
    const ddi::TileRegionSize one{.tileCount = 1}, rest{.tileCount = 3};
    const CommandList list = NewList();
    list.Call(slot::CopyTiles, tiled.Handle(), &second, &rest, linear.Handle(), 4, Flags::ToTiles);
    list.Call(slot::CopyTiles, tiled.Handle(), &first, &one, linear.Handle(), 3 * TileSize + 4,
              Flags::ToBuffer);
    std::copy_n(linear[0].At(4), TileSize + 100, tiled[0].At(TileSize));
    std::copy_n(tiled[0].At(0), TileSize, linear[0].At(3 * TileSize + 4));
    RunAndCompare(list);
}

TEST_F(TileCopies, ThatCannotBeMadeCopyNothing) {
    ModelResource &texture = NewTexture({Format::R32_UINT, 128, 128, 1, 1, Large}),
                  &buffer = NewBuffer(TileSize);
    const struct {
        ModelResource& tiled;
        ddi::TileCoordinate start;
        ddi::TileRegionSize size;
        u64 offset;
        u32 flags;
        std::vector<HRESULT> errors;
    } cases[] = {
        {NewTexture({Format::R32G32B32_FLOAT, 8, 8}), {}, {1}, 0, Flags::ToTiles, {DXGI_ERROR_UNSUPPORTED}},
        {NewTexture({Format::R32G32B32A32_UINT, 8, 8, 1, 1, Large, Target, 2}),
         {},
         {1},
         0,
         Flags::ToTiles,
         {DXGI_ERROR_UNSUPPORTED}},
        {texture, {1, 0}, {1}, 0, Flags::ToTiles, {E_INVALIDARG}},
        {texture, {0, 0, 0, 1}, {1}, 0, Flags::ToTiles, {E_INVALIDARG}},
        {texture, {}, {2, true, 1, 2, 1}, 0, Flags::ToTiles, {E_INVALIDARG}},
        {texture, {}, {1}, 4, Flags::ToBuffer, {E_INVALIDARG}},
        {texture, {}, {1}, 0, 1, {}},
        {texture, {}, {0}, 0, Flags::ToTiles, {}},
    };
    const CommandList list = NewList();
    for (const auto& test : cases) {
        list.Call(slot::CopyTiles, test.tiled.Handle(), &test.start, &test.size, buffer.Handle(), test.offset,
                  test.flags);
        EXPECT_EQ(list.TakeErrors(), test.errors) << &test - cases;
    }
    RunAndCompare(list);
}

}  // namespace
}  // namespace sim

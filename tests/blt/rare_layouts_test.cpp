#include "gpu/commands/graphics.h"
#include "gpu/commands/hierarchical_depth.h"
#include "resources/resource.h"
#include "sim/gpu/fast_clears.h"
#include "sim/slots.h"
#include "tests/blt/model_test.h"
#include "tests/model_targets.h"
#include "tests/target_views.h"

// Layouts that the driver never asks for, but that the memory-layout module may return or another driver may
// share. The tests rewrite the record of an ordinary texture.

namespace sim {
namespace {

using RareLayouts = ModelTest;
using BRIVO::CmdDepthBuffer;
using siblings::SkmResourceType;

constexpr ddi::ClearValue HalfWay{.channels = {0.5f}};

// The driver's own object behind the handle.
const BRIVO::Resource& DriverObject(ModelResource& texture) {
    return BRIVO::ObjectFromHandle<BRIVO::Resource>(texture.Handle());
}

TEST_F(RareLayouts, CubesAreCopiedFaceByFace) {
    const CommandList list = NewList();
    for (const Format format : {Format::BC1_UNORM, Format::R16_UINT}) {
        const TextureShape shape{format, 24, 24, 12, 3};
        ModelResource &cubes = NewTexture(shape), &array = NewTexture(shape);
        DriverObject(cubes).Layout().resourceType = SkmResourceType::TextureCube;
        CopyRegion(list, {cubes, cubes.Index(1, 8)}, {1, 1, 0}, {array, array.Index(2, 5)});
        CopyWhole(list, array, cubes);
    }
    RunAndCompare(list);
}

TEST_F(RareLayouts, TheDepthsOfCubesAreResolvedFaceByFace) {
    ModelResource& cube =
        NewTexture({Format::D16_UNORM, 24, 24, 6, 2, 0, ResourceFlags::DepthStencil}, &HalfWay);
    const CommandList list = NewList();
    ClearDepth(app->device, list, cube, {1, 2, 3}, ddi::ClearFlags::Depth, 0.5f, 0);
    DriverObject(cube).Layout().resourceType = SkmResourceType::TextureCube;
    Transition(list, cube.resource, ddi::ResourceState::DepthWrite, ddi::ResourceState::Common);
    RunAndCompare(list);
    const KeptCommand last = CommandsNamed("CmdDepthBuffer").back();
    EXPECT_EQ(last->Get(CmdDepthBuffer::Type), CmdDepthBuffer::SurfaceType::Cube);
    EXPECT_EQ(last->Get(CmdDepthBuffer::ViewExtent), 0x7FFu);
}

// The depth unit does not support volumes: it gets a null surface for each slice, and can resolve none.
TEST_F(RareLayouts, TheDepthsOfVolumesAreWalkedMipByMip) {
    ModelResource& volume = NewTexture({Format::D16_UNORM, 16, 16, 1, 3, 0, ResourceFlags::DepthStencil});
    siblings::SkmResourceInfo& layout = DriverObject(volume).Layout();
    layout.resourceType = SkmResourceType::Texture3D;
    layout.depth = 3;
    layout.flags1 |= siblings::SkmFlags1::NoDepthResolves;
    const CommandList list = NewList();
    Transition(list, volume.resource, ddi::ResourceState::DepthWrite, ddi::ResourceState::CopyDestination);
    RunAndCompare(list);

    using Slices = std::vector<std::array<u32, 4>>;
    Slices slices;
    for (const KeptCommand& depth : CommandsNamed("CmdDepthBuffer")) {
        if (depth->Get(CmdDepthBuffer::WritesDepth) == 0) continue;
        EXPECT_EQ(depth->Get(CmdDepthBuffer::Type), CmdDepthBuffer::SurfaceType::Null);
        slices.push_back({depth->Get(CmdDepthBuffer::Mip), depth->Get(CmdDepthBuffer::FirstSlice),
                          depth->Get(CmdDepthBuffer::Depth), depth->Get(CmdDepthBuffer::ViewExtent)});
    }
    EXPECT_EQ(slices, (Slices{{0, 0, 2, 2}, {0, 1, 2, 1}, {0, 2, 2, 0}, {1, 0, 2, 0}, {2, 0, 2, 0}}));
}

TEST_F(RareLayouts, AnArraySizeOfZeroCountsAsOne) {
    constexpr Format Color = Format::R8G8B8A8_UNORM;
    ModelResource& samples = NewTexture({Color, 8, 8, 1, 1, 0, ResourceFlags::RenderTarget, 4});
    ModelResource &shared = NewTexture({Color, 8, 8}), &copy = NewTexture({Color, 8, 8});
    DriverObject(shared).Layout().arraySize = 0;
    const CommandList list = NewList();
    ResolveSamples(list, {shared, 0, samples, 0, Color});
    CopyWhole(list, copy, shared);
    RunAndCompare(list);
}

TEST_F(RareLayouts, CompressedTexturesAreCopiedInTheFormatOfTheirLayout) {
    const TextureShape shape{Format::R32G32B32A32_FLOAT, 16, 16, 1, 1, 0, ResourceFlags::RenderTarget};
    ModelResource &source = NewTexture(shape), &copy = NewTexture(shape);
    DriverObject(source).Layout().format = siblings::SkmFormatCode::Bits128;
    const CommandList list = NewList();
    CopyWhole(list, copy, source);
    EndCopies(list);
    RunAndCompare(list);
    EXPECT_EQ(Piece(0).Source().FormatCode(), 0x002u);
}

TEST_F(RareLayouts, CompressedBlocksAreResolvedAsPixels) {
    constexpr ddi::ClearValue Bits{.channels = {1.5f, -2}};
    ModelResource& texture =
        NewTexture({Format::BC1_UNORM, 42, 18, 1, 1, 0, ResourceFlags::RenderTarget}, &Bits);
    const CommandList list = NewList();
    list.Call(slot::DiscardResource, texture.Handle(), nullptr);
    RunAndCompare(list);

    // No view can fast-clear blocks, so the test marks them as cleared itself, and runs the list again.
    FastClearMark::Of(runtime.kernel, Piece(0).SurfaceState(0), Piece(0).Target())->Set(true);
    app->Execute({&list});
    FillModel(texture, {0, 0, 1}, {}, std::span(reinterpret_cast<const u8*>(Bits.channels), 8));
    ExpectModels();
}

TEST_F(RareLayouts, AWholeCopyReadsThroughTheCompressionOfAStencil) {
    const TextureShape shape{Format::R24G8_TYPELESS, 20, 40, 1, 1, 0, 0, 2};
    ModelResource &source = NewTexture(shape), &copy = NewTexture(shape);
    const BRIVO::ResourceAllocation& stencil = DriverObject(source).Stencil();
    siblings::SkmResourceInfo& layout = *stencil.layout;
    layout.flags1 |= siblings::SkmFlags1::AuxInside;
    layout.mainSize += 0x1000;  // skips the marks that the simulated GPU stores in the next surface
    layout.auxTileMode = DriverObject(source).Layout().tileMode;
    layout.auxPitch = 256;
    layout.auxArrayPitch = 8;
    const CommandList list = NewList();
    CopyWhole(list, copy, source);
    RunAndCompare(list);

    using Surface = BRIVO::SurfaceStateDescriptor;
    const Surface read(Piece(1).SurfaceState(1));
    EXPECT_EQ(read.Get(Surface::AuxAddress), stencil.gpuAddress + layout.mainSize);
    EXPECT_EQ(read.Get(Surface::AuxPitch), 1u);
    EXPECT_EQ(read.Get(Surface::AuxArrayPitch), 2u);

    FastClearMark::Of(runtime.kernel, read.dwords, Piece(1).Source()).value().Set(true);
    app->Execute({&list});
    std::ranges::fill(copy[1].bytes, 0);
    EXPECT_EQ(copy.FirstDifference(), "");
}

}  // namespace
}  // namespace sim

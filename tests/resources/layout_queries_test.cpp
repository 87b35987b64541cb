#include "resources/layout_queries.h"

#include <gtest/gtest.h>

#include <memory>

#include "core/memory_layout_module.h"
#include "sim/front_end.h"
#include "sim/machine.h"

namespace BRIVO {
namespace {

using namespace siblings;

// A record of the memory-layout module whose fields the tests change as they need.
class LayoutQueriesTest : public testing::Test {
  protected:
    void Open(i32 productFamily = 12, bool hasNewerTiling = false, bool hasWideAddresses = false) {
        layout.reset();
        module.reset();
        frontEnd.Block().platform.productFamily = static_cast<u32>(productFamily);
        frontEnd.With(sim::Switch::NewerTiling, hasNewerTiling)
            .With(sim::Switch::WideAddresses, hasWideAddresses);
        module.emplace(frontEnd.Block());
        const SkmLayoutDescription description{
            .resourceType = 2, .format = 126, .sampleCount = 1, .width = 64, .height = 64, .arraySize = 1};
        layout = CreateLayout(*module->Client(), description);
        *context = *layout->context;
        layout->context = context.get();
    }

    const sim::Machine machine;
    sim::FrontEnd frontEnd;
    std::optional<MemoryLayoutModule> module;
    const std::unique_ptr<SkmContext> context = std::make_unique<SkmContext>();
    OwnedLayout layout;
};

TEST_F(LayoutQueriesTest, AllocationsAreRoundedToTheirPages) {
    Open();
    layout->mainSize = 0xF000;
    layout->firstAuxSize = 0x1000;
    layout->secondAuxSize = 1;
    const std::pair<u32, u64> cases[] = {{0, 0x10001}, {0x10000, 0x20000}, {0x200000, 0x200000}};
    for (const auto& [unit, size] : cases) {
        layout->sizeUnit = unit;
        EXPECT_EQ(GetAllocationSize(*layout), size);
    }
    layout->mainSize = layout->firstAuxSize = layout->secondAuxSize = 0;
    EXPECT_EQ(GetAllocationSize(*layout), 0u);
}

TEST_F(LayoutQueriesTest, SystemMemoryAddressesAreSignExtended) {
    Open();
    layout->systemMemory = 0x00007FF012345000;
    EXPECT_EQ(GetSystemMemoryAddress(*layout), 0x00007FF012345000u);
    layout->systemMemory = 0x0000800000000000;
    EXPECT_EQ(GetSystemMemoryAddress(*layout), 0xFFFF800000000000u);
    Open(12, false, true);
    layout->systemMemory = 0x0000800000000000;
    EXPECT_EQ(GetSystemMemoryAddress(*layout), 0x0000800000000000u);
}

TEST_F(LayoutQueriesTest, ResolvesDrawCoarsePixels) {
    const struct {
        u32 samples, bits, width, coarse;
    } cases[] = {{1, 32, 1, 2}, {1, 32, 128, 2}, {1, 32, 129, 4}, {1, 128, 33, 4}, {1, 0, 9, 0},
                 {2, 32, 9, 2}, {4, 32, 9, 2},   {8, 32, 9, 5},   {16, 32, 9, 9}};
    Open();
    for (const auto& test : cases) {
        layout->sampleCount = test.samples;
        layout->bitsPerElement = test.bits;
        layout->width = 2 * test.width;
        EXPECT_EQ(GetAuxWidthForMip(*layout, 1), test.coarse) << &test - cases;
    }
}

TEST_F(LayoutQueriesTest, AlignmentCodesDependOnTheGpu) {
    const struct {
        i32 productFamily;
        bool hasNewerTiling;
        u32 tiling, alignment, horizontal, vertical;
    } cases[] = {
        {10, false, 0, 4, 0, 1},    {10, false, 0, 8, 1, 0},  {12, false, 0, 4, 0, 1},
        {12, false, 0, 8, 1, 2},    {12, false, 0, 16, 2, 3}, {12, true, 0, 4, 1, 1},
        {12, true, 0, 8, 2, 2},     {12, true, 0, 16, 3, 3},  {12, true, 0x200, 16, 1, 1},
        {12, false, 0x10, 8, 1, 1}, {12, false, 0, 32, 3, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message()
                     << test.productFamily << " " << test.hasNewerTiling << " " << test.alignment);
        Open(test.productFamily, test.hasNewerTiling);
        layout->flags3 = test.tiling;
        layout->horizontalAlignment = layout->verticalAlignment = test.alignment;
        EXPECT_EQ(GetHAlignCode(*layout), test.horizontal);
        EXPECT_EQ(GetVAlignCode(*layout), test.vertical);
    }

    Open(12);
    layout->format = 320;  // blocks of 4 x 4 texels and 8 bytes
    layout->bitsPerElement = 64;
    layout->horizontalAlignment = layout->verticalAlignment = 16;
    EXPECT_EQ(GetHAlignCode(*layout), 1u);
    EXPECT_EQ(GetVAlignCode(*layout), 1u);
    Open(11);
    layout->format = 320;
    layout->verticalAlignment = 16;
    EXPECT_EQ(GetVAlignCode(*layout), 3u) << "older GPUs count texels";
}

TEST_F(LayoutQueriesTest, TilingsHaveTheirCodes) {
    const struct {
        bool hasNewerTiling;
        u32 tiling, mode, walk, kind;
    } cases[] = {
        {false, 0x280, 3, 0, TilingKind::Y},      {false, 0x40, 2, 0, TilingKind::X},
        {false, 0, 0, 0, TilingKind::Linear},     {false, 0x60, 2, 0, TilingKind::Stencil},
        {false, 0x200, 1, 0, TilingKind::Linear}, {false, 0x10, 1, 0, TilingKind::Block64K},
        {true, 0x180, 3, 1, TilingKind::Y},       {true, 0x280, 3, 2, TilingKind::Y},
        {true, 0x20, 1, 0, TilingKind::Stencil},  {true, 0x40, 2, 0, TilingKind::X},
        {true, 0x08, 3, 0, TilingKind::Block4K},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.hasNewerTiling << " " << std::hex << test.tiling);
        Open(12, test.hasNewerTiling);
        layout->flags3 = test.tiling;
        EXPECT_EQ(GetTileModeCode(*layout), test.mode);
        EXPECT_EQ(GetTileWalkCode(*layout), test.walk);
        EXPECT_EQ(GetTilingKind(*layout), test.kind);
    }
    layout->flags2 |= SkmFlags2::Linear;
    EXPECT_EQ(GetTileModeCode(*layout), 0u);
}

TEST_F(LayoutQueriesTest, PitchesCountTilesAndRows) {
    Open();
    layout->pitch = 1024;
    EXPECT_EQ(GetQPitch(*layout), 8u);
    EXPECT_EQ(GetSurfacePitch(*layout), 64u);
    layout->tileMode = 0;
    EXPECT_EQ(GetQPitch(*layout), 0u) << "linear surfaces have no tiles";

    layout->flags1 = SkmFlags1::AuxInside;
    layout->auxTileMode = 2;
    layout->auxPitch = 256;
    layout->auxArrayPitch = 12;
    EXPECT_EQ(GetQPitch(*layout), 2u);
    EXPECT_EQ(GetSurfacePitch(*layout), 12u);
}

TEST_F(LayoutQueriesTest, SamplesSideBySideNarrowThePitch) {
    constexpr u32 A = SkmFeatures::SampleLayoutA;
    constexpr u32 B = SkmFeatures::SampleLayoutB;
    const struct {
        u32 samples, bits, features, columns;
    } cases[] = {{2, 32, 0, 2}, {2, 128, B, 1}, {4, 32, 0, 2},  {8, 32, 0, 2},  {8, 32, A, 4}, {8, 32, B, 2},
                 {8, 16, B, 4}, {16, 32, 0, 2}, {16, 32, A, 4}, {16, 64, B, 8}, {1, 32, A, 1}};
    Open();
    layout->flags0 = SkmFlags0::Depth;
    layout->flags3 = SkmTiling::Tiles64KMode2;
    layout->pitch = 128 * 64;
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.samples << " samples, features " << test.features);
        layout->sampleCount = test.samples;
        layout->bitsPerElement = test.bits;
        context->features = test.features;
        EXPECT_EQ(GetQPitch(*layout), 64 / test.columns);
    }
}

TEST_F(LayoutQueriesTest, AuxiliarySurfacesInsideHaveTheirPlaces) {
    constexpr u32 Compression = SkmFlags0::Compression;
    constexpr u32 ClearColor = SkmFlags0::ClearColorInside;
    constexpr u32 Inside = SkmFlags1::AuxInside;
    constexpr u32 Restricted = SkmFeatures::RestrictedAuxiliaries;
    constexpr u32 State = SkmFeatures::MultisampleState;
    struct Range {
        u64 offset, size;
    };
    const struct {
        u32 flags0, flags1, samples, features;
        Range compression, clearColor;
    } cases[] = {
        {Compression | ClearColor, Inside, 1, 0, {1000, 20}, {1020, 30}},
        {Compression, Inside, 1, 0, {1000, 20}, {0, 30}},
        {Compression | ClearColor, Inside, 4, 0, {1100, 50}, {1020, 30}},
        {Compression | ClearColor, Inside, 4, State, {1100, 50}, {1000, 20}},
        {Compression | ClearColor, Inside, 1, Restricted, {0, 0}, {1020, 30}},
        {SkmFlags0::HierarchicalDepth | ClearColor, 0, 1, 0, {0, 20}, {992, 8}},
        {SkmFlags0::ClearState, 0, 1, 0, {0, 20}, {1000, 30}},
        {SkmFlags0::ClearState | Compression, 0, 1, 0, {0, 20}, {0, 30}},
    };
    Open();
    layout->mainSize = 1000;
    layout->firstAuxSize = 100;
    layout->colorAuxSize = 20;
    layout->auxStateSize = 30;
    layout->secondAuxSize = 50;
    layout->hasMultisampleControl = 1;
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        layout->flags0 = test.flags0;
        layout->flags1 = test.flags1;
        layout->sampleCount = test.samples;
        context->features = test.features;
        EXPECT_EQ(GetAuxSurfaceOffset(*layout, AuxInside::Compression), test.compression.offset);
        EXPECT_EQ(GetAuxSurfaceSize(*layout, AuxInside::Compression), test.compression.size);
        EXPECT_EQ(GetAuxSurfaceOffset(*layout, AuxInside::ClearColor), test.clearColor.offset);
        EXPECT_EQ(GetAuxSurfaceSize(*layout, AuxInside::ClearColor), test.clearColor.size);
    }
}

TEST_F(LayoutQueriesTest, CachePoliciesFollowTheUsage) {
    Open();
    layout->usage = 0x2B;
    EXPECT_EQ(GetCachePolicyIndex(*layout), 0u) << "the simulated platform has none";
    frontEnd.Block().platform.platformCode = 1272;
    Open();
    layout->usage = 0x2B;
    EXPECT_EQ(GetCachePolicyIndex(*layout), 0xBu);
    context->features = SkmFeatures::MultisampleState;
    EXPECT_EQ(GetCachePolicyIndex(*layout), 0x1Bu);
    layout->flags3 |= siblings::SkmFlags3::UncompressedPolicy;
    EXPECT_EQ(GetCachePolicyIndex(*layout), 0xBu);
}

}  // namespace
}  // namespace BRIVO

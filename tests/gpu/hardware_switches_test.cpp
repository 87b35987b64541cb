#include "gpu/hardware_switches.h"

#include <gtest/gtest.h>

#include "gpu/cache_control.h"
#include "sim/front_end.h"

namespace BRIVO {
namespace {

TEST(HardwareSwitches, OneFeatureExcludesAnother) {
    for (const auto& [features, expected] : {std::pair(~(1u << 26), ~0u), {1u << 26, ~0u >> 1}}) {
        ddi::FrontEndAdapterBlock block{};
        base::Store<u32>(&block, 576, features);
        base::Store<u32>(&block, 720, ~0u);
        DropExcludedFeature(block);
        EXPECT_EQ(base::Load<u32>(&block, 720), expected);
    }
}

TEST(HardwareSwitches, SizeTheStageDataByTheGpusConfiguration) {
    struct Case {
        u32 word568, word572, platform, slices;
        u32 size, entries;
    };
    for (const Case& row : {
             Case{0, 0, 1270, 1, 0x60000, 352},
             Case{0, 0, 1270, 8, 0x60000, 256},  // a slice has 0x4000 bytes besides the reserved ones
             Case{0, 0, 1270, 16, 0x60000, 352},
             Case{1u << 31, 0, 1270, 4, 0x180000, 352},
             Case{1u << 31, 0x10000000, 1270, 4, 0x30000, 256},
             Case{1u << 23, 2, 1270, 2, 0x30000, 352},
             Case{0, 2, 18, 3, 0xFC000, 352},
             Case{0, 2, 19, 3, 0x120000, 352},
             Case{0, 0, 1270, 0, 0x60000, 352},
         }) {
        sim::FrontEnd frontEnd;
        frontEnd.With(sim::BlockWord::FirstFeatures, row.word568)
            .With(sim::BlockWord::SecondFeatures, row.word572)
            .With(sim::BlockWord::PlatformCode, row.platform);
        frontEnd.With(sim::BlockWord::SliceCount, row.slices);
        const HardwareSwitches switches = DecodeHardwareSwitches(frontEnd.Block());
        EXPECT_EQ(switches.StageDataSize(), row.size);
        EXPECT_EQ(switches.StageDataEntries(), row.entries) << row.slices << " slices";
    }
}

TEST(CacheControl, TheFirstOfTwoEqualUsagesCounts) {
    u32 order = 0;
    const CacheControl values([&order](u32) { return 2 * order++; });
    EXPECT_EQ(values[MemoryUsage::Texture], 2 * 6u);
    EXPECT_EQ(values[MemoryUsage::SurfaceStates], 2 * 29u);
    EXPECT_EQ(values.Of(MemoryUsage::DepthBuffer, true), 2 * 12u + 1);
}

}  // namespace
}  // namespace BRIVO

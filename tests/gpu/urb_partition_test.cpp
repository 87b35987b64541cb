#include "gpu/urb_partition.h"

#include <gtest/gtest.h>

#include "sim/front_end.h"

namespace BRIVO {
namespace {

TEST(UrbPartitionTest, SharesTheBufferAmongTheStages) {
    const struct {
        UrbTable table;
        UrbEntrySizes sizes;
        u32 values[4];
    } cases[] = {
        {UrbTable::A, {1, 0, 0, 0}, {0x08000740, 0x26000000, 0x26000000, 0x26000000}},
        {UrbTable::A, {2, 0, 0, 3}, {0x08010140, 0x12000000, 0x12000000, 0x12020280}},
        {UrbTable::A, {2, 4, 5, 0}, {0x08010140, 0x120300C0, 0x1E0400E0, 0x30000000}},
        {UrbTable::D, {2, 4, 5, 3}, {0x08010140, 0x120301C0, 0x2E040100, 0x42020280}},
        {UrbTable::G, {4, 2, 9, 0}, {0x08030140, 0x1C010340, 0x3608012A, 0x60000000}},
        {UrbTable::I, {1, 0, 0, 2}, {0x10000160, 0x16000000, 0x16000000, 0x16010040}},
    };
    for (const auto& row : cases) {
        const auto commands = ProgramUrbAllocation(row.table, row.sizes);
        for (u32 stage = 0; stage < 4; ++stage) {
            EXPECT_EQ(commands[stage].header, 0x78300000 + (stage << 16));
            EXPECT_EQ(commands[stage].value, row.values[stage])
                << "case " << &row - cases << ", stage " << stage;
        }
    }
}

// Each stage has room for all its entries, even if those of the hull stage are very large.
TEST(UrbPartitionTest, StagesDoNotOverlap) {
    constexpr u32 ChunkBytes = 8192, UnitBytes = 64;
    constexpr u32 Kilobytes[] = {192, 192, 384, 384, 336, 384, 384, 192, 128, 192};  // by table
    for (u32 table = 0; table < std::size(Kilobytes); ++table) {
        for (const u32 hull : {0, 1, 8, 9, 100, 256, 512}) {
            for (const u32 geometry : {0, 1, 9, 64}) {
                const UrbEntrySizes sizes{8, hull, hull != 0 ? 8u : 0, geometry};
                const auto commands = ProgramUrbAllocation(static_cast<UrbTable>(table), sizes);
                for (u32 stage = 0; stage < sizes.size(); ++stage) {
                    const u32 start = (commands[stage].value >> 25) * ChunkBytes;
                    const u32 next = stage + 1 < sizes.size() ? (commands[stage + 1].value >> 25) * ChunkBytes
                                                              : Kilobytes[table] * 1024;
                    EXPECT_LE(start + (commands[stage].value & 0xFFFF) * sizes[stage] * UnitBytes, next)
                        << "table " << table << ", stage " << stage << ", hull " << hull << ", geometry "
                        << geometry;
                }
            }
        }
    }
}

TEST(UrbPartitionTest, TheGpusSizeChoosesTheTable) {
    using enum UrbTable;
    const struct {
        u32 first, second, platformCode;
        UrbTable table;
        u32 scratchMultiplier;
    } cases[] = {
        {0, 0, 19, A, 0},          {1 << 23, 0, 18, A, 4},   {1 << 23, 0, 20, B, 4},
        {0x10800000, 0, 20, C, 4}, {0x90000000, 0, 0, D, 8}, {0x80000000, 2, 0, E, 12},
        {0, 2, 19, F, 12},         {0, 0x80000000, 0, G, 0}, {0, 0xF0000000, 0, H, 4},
        {0, 0xE0000000, 0, I, 4},  {0, 0xC0000000, 0, J, 4},
    };
    for (const auto& row : cases) {
        sim::FrontEnd frontEnd;
        frontEnd.With(sim::BlockWord::FirstFeatures, row.first)
            .With(sim::BlockWord::SecondFeatures, row.second);
        const HardwareSwitches switches =
            DecodeHardwareSwitches(frontEnd.With(sim::BlockWord::PlatformCode, row.platformCode).Block());
        EXPECT_EQ(switches.urbTable, row.table) << "case " << &row - cases;
        EXPECT_EQ(switches.pixelScratchMultiplier, row.scratchMultiplier) << "case " << &row - cases;
    }
}

}  // namespace
}  // namespace BRIVO

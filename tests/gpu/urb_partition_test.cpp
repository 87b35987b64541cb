#include "gpu/urb_partition.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace BRIVO

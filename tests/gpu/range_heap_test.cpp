#include "gpu/range_heap.h"

#include <gtest/gtest.h>

namespace BRIVO {
namespace {

constexpr u64 Page = 4096;

TEST(RangeHeap, ReturnsZeroedPagesOfTheRequestedRange) {
    RangeHeap heap{4 * Page, 8 * Page};
    u8* low = heap.Allocate(1, 0);
    u8* high = heap.Allocate(Page + 1, 1);
    EXPECT_EQ(reinterpret_cast<u64>(low), heap.Base());
    EXPECT_EQ(reinterpret_cast<u64>(high), heap.Base() + 4 * Page);
    low[Page - 1] = 1;
    high[2 * Page - 1] = 1;
    heap.Free(high);
    ASSERT_EQ(heap.Allocate(2 * Page, 1), high);
    EXPECT_EQ(high[2 * Page - 1], 0);

    EXPECT_EQ(heap.Allocate(4 * Page, 0), nullptr) << "one page is in use, and the other range does not help";
    EXPECT_EQ(heap.Allocate(0), nullptr);
    EXPECT_EQ(heap.Allocate(~u64{0}), nullptr);
}

TEST(RangeHeap, JoinsFreedPagesInAnyOrder) {
    const int orders[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    RangeHeap heap{8 * Page};
    for (const auto& order : orders) {
        u8* pieces[3];
        for (u8*& piece : pieces) piece = heap.Allocate(2 * Page);
        for (const int i : order) heap.Free(pieces[i]);
        heap.Free(pieces[0]);  // again
        heap.Free(nullptr);
        u8* all = heap.Allocate(8 * Page);
        ASSERT_NE(all, nullptr);
        heap.Free(all);
    }
}

}  // namespace
}  // namespace BRIVO

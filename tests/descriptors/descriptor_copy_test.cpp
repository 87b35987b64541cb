#include <numeric>

#include "tests/descriptors/descriptor_test.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr u32 Sizes[] = {64, 16, 82, 184};

// The source or the destination ranges of a copy, by descriptor number.
struct Ranges {
    std::vector<u32> starts;
    std::vector<u32> sizes;  // if empty, the call gets no list of sizes, and each range is one descriptor
};
struct CopyCase {
    const char* what;
    Ranges destination;
    Ranges source;
    std::vector<std::pair<u32, u32>> copied;  // destination and source of each
};

struct DescriptorCopyTest : sim::DescriptorTest {};

class Descriptors {
  public:
    Descriptors(u32 size, u8 seed) : size_(size), bytes_(64 * size) {
        std::iota(bytes_.begin(), bytes_.end(), seed);
    }
    u64 At(u32 number) { return reinterpret_cast<u64>(bytes_.data()) + number * size_; }
    void Take(const Descriptors& source, u32 to, u32 from) {
        std::copy_n(source.bytes_.begin() + from * size_, size_, bytes_.begin() + to * size_);
    }
    bool operator==(const Descriptors&) const = default;

  private:
    u32 size_;
    std::vector<u8> bytes_;
};

TEST_F(DescriptorCopyTest, RangesAreFilledFromRanges) {
    const CopyCase cases[] = {
        {"two ranges from one", {{1, 20}, {3, 2}}, {{7}, {5}}, {{1, 7}, {2, 8}, {3, 9}, {20, 10}, {21, 11}}},
        {"single descriptors", {{5, 3, 9, 0}, {}}, {{1, 2, 3, 4}, {}}, {{5, 1}, {3, 2}, {9, 3}, {0, 4}}},
        {"one range from single descriptors", {{10}, {3}}, {{9, 30, 2}, {}}, {{10, 9}, {11, 30}, {12, 2}}},
        {"single descriptors from a range", {{9, 30, 2}, {}}, {{10}, {3}}, {{9, 10}, {30, 11}, {2, 12}}},
        {"empty ranges between",
         {{4, 5, 6}, {2, 0, 1}},
         {{1, 2, 3, 4}, {0, 2, 0, 2}},
         {{4, 2}, {5, 3}, {6, 4}}},
        {"fewer sources", {{0}, {9}}, {{3}, {2}}, {{0, 3}, {1, 4}}},
        {"fewer destinations", {{0}, {2}}, {{3}, {9}}, {{0, 3}, {1, 4}}},
        {"only empty sources", {{0}, {2}}, {{3, 4}, {0, 0}}, {}},
        {"nothing", {}, {}, {}},
    };
    for (u32 type = 0; type < std::size(Sizes); ++type) {
        for (const CopyCase& each : cases) {
            SCOPED_TRACE(testing::Message() << each.what << ", heap type " << type);
            Descriptors destination(Sizes[type], 0), source(Sizes[type], 100);
            Descriptors expected = destination;
            for (const auto& [to, from] : each.copied) expected.Take(source, to, from);

            const auto sizes = [](const Ranges& r) { return r.sizes.empty() ? nullptr : r.sizes.data(); };
            std::vector<u64> destinations, sources;
            for (const u32 start : each.destination.starts) destinations.push_back(destination.At(start));
            for (const u32 start : each.source.starts) sources.push_back(source.At(start));
            device->Call(slot::CopyDescriptors, static_cast<u32>(destinations.size()), destinations.data(),
                         sizes(each.destination), static_cast<u32>(sources.size()), sources.data(),
                         sizes(each.source), type);
            EXPECT_TRUE(destination == expected);
            EXPECT_EQ(sim::Video().TakeCalls().size(), each.copied.empty() ? 0 : 1);
        }
    }
}

TEST_F(DescriptorCopyTest, OneRangeMayOverlapItself) {
    for (u32 type = 0; type < std::size(Sizes); ++type) {
        for (const auto& [to, from] : {std::pair(3u, 5u), {5u, 3u}, {30u, 0u}, {4u, 4u}}) {
            Descriptors heap(Sizes[type], 0);
            const Descriptors before = heap;
            Descriptors expected = heap;
            for (u32 i = 0; i < 20; ++i) expected.Take(before, to + i, from + i);
            device->Call(slot::CopyDescriptorsSimple, 20u, heap.At(to), heap.At(from), type);
            EXPECT_TRUE(heap == expected) << "heap type " << type << ", " << from << " to " << to;
        }
    }
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(DescriptorCopyTest, ReportsWhatItCannotCopy) {
    Descriptors destination(64, 0), source(64, 100);
    const Descriptors before = destination;
    const u64 to[] = {destination.At(0), 0}, from[] = {source.At(0), source.At(1)};
    const u32* const none = nullptr;
    const auto copy = [&](u32 destinations, const u64* starts, u32 type) {
        device->Call(slot::CopyDescriptors, destinations, starts, none, 2u, +from, none, type);
    };
    copy(2, to, 4);
    copy(2, nullptr, 0);
    device->Call(slot::CopyDescriptorsSimple, 1u, to[0], from[0], 4u);
    device->Call(slot::CopyDescriptorsSimple, 1u, 0, from[0], 0u);
    device->Call(slot::CopyDescriptorsSimple, 1u, to[0], 0, 0u);
    EXPECT_TRUE(destination == before);
    copy(2, to, 0);  // copies what comes before the missing range
    EXPECT_FALSE(destination == before);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG,
                                      E_INVALIDARG));
    EXPECT_THAT(sim::Video().TakeCalls(), IsEmpty());
}

}  // namespace

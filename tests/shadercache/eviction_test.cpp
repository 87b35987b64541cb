#include "shadercache/eviction_policy.h"

#include <gmock/gmock.h>

#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

TEST(EvictionTest, SizesFallIntoClasses) {
    const struct {
        u64 size;
        std::size_t bucket;
        u64 capacity;
    } cases[] = {{0, 0, 1023},         {1023, 0, 1023},      {1024, 1, 2047},
                 {30719, 29, 30719},   {30720, 31, 40959},   {40960, 32, 51199},
                 {102399, 37, 102399}, {102400, 39, 102400}, {500000, 39, 500000}};
    for (const auto& each : cases) {
        EXPECT_EQ(SizeBucketIndex(each.size), each.bucket) << each.size;
        EXPECT_EQ(SizeBucketCapacity(each.size), each.capacity) << each.size;
    }
}

EvictionEntry EntryAt(u64 offset, u64 dataSize, u32 generation = 0) {
    return {.region = {offset, CompressedRecordOverhead + dataSize},
            .key = KeyOf(offset),
            .generation = generation};
}

u64 PopOffset(LRUBucketedEvictionQueue& queue, u64 dataSize) {
    return queue.PopFromBucket(CompressedRecordOverhead + dataSize).value_or(EvictionEntry{}).region.offset;
}

u64 PopOffset(RandomizedBucketedEvictionQueue& queue, u64 dataSize) {
    return queue.PopRandom(CompressedRecordOverhead + dataSize).value_or(EvictionEntry{}).region.offset;
}

TEST(EvictionTest, TheLeastRecentlyUsedRegionThatFitsGoesFirst) {
    LRUBucketedEvictionQueue queue;
    for (const EvictionEntry& entry : {EntryAt(1, 2047, 5), EntryAt(2, 2047, 3), EntryAt(3, 2047, 3),
                                       EntryAt(4, 1500, 1), EntryAt(5, 9000, 1), EntryAt(6, 1023, 0)}) {
        queue.Insert(entry);
    }
    EXPECT_TRUE(queue.Remove(EntryAt(5, 9000).region));
    EXPECT_FALSE(queue.Remove(EntryAt(5, 9000).region));
    queue.Insert(EntryAt(5, 9000, 1));
    std::vector<u64> order;
    for (int i = 0; i < 6; ++i) order.push_back(PopOffset(queue, 1600));
    EXPECT_THAT(order, testing::ElementsAre(3, 2, 1, 5, 0, 0)) << "4 is too small, and 6 of a smaller class";
    EXPECT_EQ(PopOffset(queue, 1500), 4u);
}

TEST(EvictionTest, ARandomRegionComesFromTheSameSizeClass) {
    RandomizedBucketedEvictionQueue queue;
    for (u64 offset = 1; offset <= 8; ++offset) queue.Insert(EntryAt(offset, 2047));
    queue.Insert(EntryAt(9, 1500));
    queue.Insert(EntryAt(10, 9000));
    EXPECT_TRUE(queue.Remove(EntryAt(8, 2047).region));
    std::vector<u64> offsets;
    while (const u64 offset = PopOffset(queue, 1600)) offsets.push_back(offset);
    EXPECT_THAT(offsets, testing::UnorderedElementsAre(1, 2, 3, 4, 5, 6, 7));
}

class EvictingCacheTest : public CacheTest {
  protected:
    std::vector<StoredEntry> StoredEntries() const { return ReadEntries(ReadFile()).entries; }
};

// The size of an entry in the smallest size class.
constexpr u64 EntrySize = sizeof(ShaderHeader) + CompressedRecordOverhead + 1023;

TEST_F(EvictingCacheTest, AFullFileEvictsWhatWasNotUsed) {
    const auto cache = Open({.MaxCacheFileSize = EmptyFileSize + 3 * EntrySize + 1,
                             .EvictionPolicyKind = EvictionPolicyKind::LRUBucketed});
    for (const u64 key : {1, 2, 3}) EXPECT_TRUE(cache->Store(KeyOf(key), DataOf(key, 900)).get());
    const u64 size = ReadFile().size();
    EXPECT_EQ(size, EmptyFileSize + 3 * EntrySize);

    for (const u64 key : {1, 3}) cache->QueueForUpdate(KeyOf(key));
    EXPECT_TRUE(cache->MarkForUpdate().get());
    EXPECT_TRUE(cache->Store(KeyOf(4), DataOf(4, 800)).get());
    EXPECT_EQ(ReadFile().size(), size);
    std::vector<u32> generations;
    for (const StoredEntry& entry : StoredEntries()) generations.push_back(entry.header.generation);
    EXPECT_THAT(generations, testing::ElementsAre(1, 2, 1));
    for (const auto& each : {cache, Open()}) {
        for (const u64 key : {1, 3}) EXPECT_TRUE(Has(*each, KeyOf(key), DataOf(key, 900)));
        EXPECT_TRUE(Has(*each, KeyOf(4), DataOf(4, 800)));
        EXPECT_FALSE(Has(*each, KeyOf(2), DataOf(2, 900)));
    }
}

TEST_F(EvictingCacheTest, AnEntryThatDoesNotFitDoesNotDisableTheCache) {
    const auto cache = Open({.MaxCacheFileSize = EmptyFileSize + EntrySize + 1,
                             .EvictionPolicyKind = EvictionPolicyKind::LRUBucketed});
    cache->Store(KeyOf(1), DataOf(1, 900));
    EXPECT_TRUE(cache->Store(KeyOf(2), DataOf(2, 5000)).get()) << "it is kept in memory";
    EXPECT_TRUE(cache->Store(KeyOf(3), DataOf(3, 900)).get());
    const auto stored = StoredEntries();
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_EQ(stored[0].data, DataOf(3, 900));
}

TEST_F(EvictingCacheTest, WithoutAPolicyUsesAndEvictionsNeverReachTheFile) {
    for (const auto kind : {EvictionPolicyKind::None, EvictionPolicyKind{7}}) {
        const auto cache = Open({.EvictionPolicyKind = kind});
        for (const u64 key : {1, 2}) cache->Store(KeyOf(key), DataOf(key, 900));
        const std::vector<u8> before = ReadFile();
        EXPECT_TRUE(cache->QueueForUpdate(KeyOf(1)).get());
        EXPECT_TRUE(cache->MarkForEviction(KeyOf(2)).get());
        EXPECT_TRUE(cache->MarkForUpdate().get());
        EXPECT_FALSE(Has(*cache, KeyOf(2), DataOf(2, 900)));

        EntryTable entries;
        CacheFile file(PathOfFile());
        EvictionPolicy::MakeEvictionPolicy(kind)->FlushPendingUpdates(entries, file);
        EXPECT_EQ(ReadFile(), before);
    }
}

TEST_F(EvictingCacheTest, EvictedEntriesAreMarkedDeadAndTheirPlaceIsUsedAgain) {
    for (const auto kind : {EvictionPolicyKind::LRUBucketed, EvictionPolicyKind::RandomizedBucketed}) {
        std::filesystem::remove_all(FolderOnHost());
        const auto cache = Open({.EvictionPolicyKind = kind});
        for (const u64 key : {1, 2}) cache->Store(KeyOf(key), DataOf(key, 900));
        std::vector<u8> file = ReadFile();

        EXPECT_TRUE(cache->MarkForEviction(KeyOf(1)).get());
        EXPECT_FALSE(Has(*cache, KeyOf(1), DataOf(1, 900)));
        EXPECT_EQ(ReadFile(), file) << "the mark is written later";
        EXPECT_TRUE(cache->MarkForUpdate().get());
        file[EmptyFileSize + 61] = 1;
        EXPECT_EQ(ReadFile(), file);

        const auto other = Open({.EvictionPolicyKind = kind});
        EXPECT_TRUE(other->Store(KeyOf(3), DataOf(3, 500)).get());
        EXPECT_EQ(ReadFile().size(), file.size());
        EXPECT_TRUE(cache->Store(KeyOf(4), DataOf(4, 900)).get());
        for (const u64 key : {2, 4}) EXPECT_TRUE(Has(*Open(), KeyOf(key), DataOf(key, 900)));
        EXPECT_TRUE(Has(*Open(), KeyOf(3), DataOf(3, 500)));
    }
}

}  // namespace
}  // namespace ShaderCache

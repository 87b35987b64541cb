#include "shadercache/eviction_policy.h"

#include <unordered_set>

#include "shadercache/file_format.h"

namespace ShaderCache::EvictionPolicy {

namespace {

// `Pop` is the function of the queue that takes out a region for reuse.
template <class Queue, std::optional<EvictionEntry> (Queue::*Pop)(u64 recordSize)>
class BucketedEvictionPolicy : public IEvictionPolicy {
  public:
    bool CanMakeRoom() const override { return true; }

    void ForgetRegions() override {
        live_ = Queue();
        dead_ = Queue();
        deadMarks_.clear();
    }

    void OnEntryLoaded(const Key& key, const Region& region, u32 generation) override {
        live_.Insert({region, key, generation});
    }

    void OnDeadSpace(const Region& region) override { dead_.Insert({.region = region}); }

    void OnEntryRemoved(const Region& region) override {
        if (!live_.Remove(region)) return;
        dead_.Insert({.region = region});
        deadMarks_.insert(region.offset);
    }

    bool HasPendingWork() const override { return !deadMarks_.empty(); }

    void FlushPendingUpdates(EntryTable&, CacheFile& file) override {
        for (const u64 offset : deadMarks_) MarkEntryDead(file, offset);
        deadMarks_.clear();
    }

    Placement Allocate(const Key& key, u64 recordSize, u64 room) override {
        const u64 capacity = CompressedRecordOverhead + SizeBucketCapacity(CompressedSizeIn(recordSize));
        std::optional<EvictionEntry> found = (dead_.*Pop)(recordSize);
        const bool isLive = !found && capacity >= room;
        if (isLive) found = (live_.*Pop)(recordSize);
        if (!found) return {.region = {.recordSize = capacity}};

        deadMarks_.erase(found->region.offset);
        Placement placement{.region = found->region, .generation = NextGeneration()};
        if (isLive) placement.victim = found->key;
        live_.Insert({placement.region, key, placement.generation});
        return placement;
    }

  protected:
    virtual u32 NextGeneration() { return 0; }

    Queue live_;

  private:
    Queue dead_;
    std::unordered_set<u64> deadMarks_;  // offsets of dead entries that the file does not mark as dead yet
};

using RandomizedBucketedEvictionPolicy =
    BucketedEvictionPolicy<RandomizedBucketedEvictionQueue, &RandomizedBucketedEvictionQueue::PopRandom>;

// The generation serves as a clock: every flush and every reused region advances it.
class LRUBucketedEvictionPolicy final
    : public BucketedEvictionPolicy<LRUBucketedEvictionQueue, &LRUBucketedEvictionQueue::PopFromBucket> {
  public:
    void OnEntryLoaded(const Key& key, const Region& region, u32 generation) override {
        if (generation_ < generation) generation_ = generation + 1;
        BucketedEvictionPolicy::OnEntryLoaded(key, region, generation);
    }

    void QueueForUpdate(const Key& key) override {
        if (everUsed_.insert(key).second) used_.push_back(key);
    }

    bool HasPendingWork() const override {
        return !used_.empty() || BucketedEvictionPolicy::HasPendingWork();
    }

    void FlushPendingUpdates(EntryTable& entries, CacheFile& file) override {
        BucketedEvictionPolicy::FlushPendingUpdates(entries, file);
        const u32 generation = NextGeneration();
        for (const Key& key : used_) {
            const auto entry = entries.find(key);
            if (entry == entries.end() || !entry->second.region) continue;
            StampEntry(file, entry->second.region.offset, generation);
            entry->second.generation = generation;
            live_.Restamp(entry->second.region, generation);
        }
        used_.clear();
    }

  private:
    u32 NextGeneration() override { return ++generation_; }

    u32 generation_ = 0;
    std::vector<Key> used_;  // since the last flush
    // All keys that were ever in `used_`: a key gets a new generation only for its first use.
    std::unordered_set<Key, ShortHashOfKey, SameShortHash> everUsed_;
};

}  // namespace

std::unique_ptr<IEvictionPolicy> MakeEvictionPolicy(EvictionPolicyKind kind) {
    switch (kind) {
        case EvictionPolicyKind::LRUBucketed:
            return std::make_unique<LRUBucketedEvictionPolicy>();
        case EvictionPolicyKind::RandomizedBucketed:
            return std::make_unique<RandomizedBucketedEvictionPolicy>();
        default:
            return std::make_unique<NoEvictionPolicy>();
    }
}

}  // namespace ShaderCache::EvictionPolicy

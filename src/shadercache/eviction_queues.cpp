#include "shadercache/eviction_queues.h"

#include <algorithm>

#include "shadercache/file_format.h"

namespace ShaderCache {

namespace {

// Small classes are 1 KiB wide, middle ones 10 KiB. All larger sizes share one class, and are not padded.
constexpr u64 SmallStep = 1024, SmallEnd = 30720;
constexpr u64 MiddleStep = 10240, MiddleEnd = 102400;
constexpr std::size_t FirstMiddleBucket = 31;

std::size_t BucketOfRecord(u64 recordSize) {
    return SizeBucketIndex(CompressedSizeIn(recordSize));
}

auto Fits(u64 recordSize) {
    return [recordSize](const EvictionEntry& entry) { return entry.region.recordSize >= recordSize; };
}

}  // namespace

u64 CompressedSizeIn(u64 recordSize) {
    return std::max(recordSize, CompressedRecordOverhead) - CompressedRecordOverhead;
}

std::size_t SizeBucketIndex(u64 size) {
    if (size < SmallEnd) return size / SmallStep;
    if (size < MiddleEnd) return FirstMiddleBucket + (size - SmallEnd) / MiddleStep;
    return SizeBucketCount - 1;
}

u64 SizeBucketCapacity(u64 size) {
    if (size >= MiddleEnd) return size;
    const u64 step = size < SmallEnd ? SmallStep : MiddleStep;
    return size / step * step + step - 1;
}

void LRUBucketedEvictionQueue::Insert(const EvictionEntry& entry) {
    Bucket& bucket = buckets_[BucketOfRecord(entry.region.recordSize)];
    byOffset_[entry.region.offset] = bucket.emplace(entry.generation, entry);
}

std::optional<EvictionEntry> LRUBucketedEvictionQueue::PopFromBucket(u64 recordSize) {
    for (std::size_t i = BucketOfRecord(recordSize); i < SizeBucketCount; ++i) {
        Bucket& bucket = buckets_[i];
        // The first one fits if it is padded to the size of its class.
        const auto found = std::ranges::find_if(bucket.rbegin(), bucket.rend(), Fits(recordSize),
                                                &Bucket::value_type::second);
        if (found != bucket.rend()) return Take(bucket, std::prev(found.base()));
    }
    return std::nullopt;
}

std::optional<EvictionEntry> LRUBucketedEvictionQueue::Remove(const Region& region) {
    const auto found = byOffset_.find(region.offset);
    if (found == byOffset_.end()) return std::nullopt;
    return Take(buckets_[BucketOfRecord(region.recordSize)], found->second);
}

void LRUBucketedEvictionQueue::Restamp(const Region& region, u32 generation) {
    if (const auto entry = Remove(region)) Insert({entry->region, entry->key, generation});
}

EvictionEntry LRUBucketedEvictionQueue::Take(Bucket& bucket, Bucket::iterator position) {
    const EvictionEntry entry = position->second;
    byOffset_.erase(entry.region.offset);
    bucket.erase(position);
    return entry;
}

void RandomizedBucketedEvictionQueue::Insert(const EvictionEntry& entry) {
    buckets_[BucketOfRecord(entry.region.recordSize)].push_back(entry);
}

std::optional<EvictionEntry> RandomizedBucketedEvictionQueue::PopRandom(u64 recordSize) {
    Bucket& bucket = buckets_[BucketOfRecord(recordSize)];
    if (bucket.empty()) return std::nullopt;
    const auto fits = Fits(recordSize);
    std::uniform_int_distribution<std::ptrdiff_t> any(0, std::ssize(bucket) - 1);
    const auto drawn = bucket.begin() + any(random_);
    return Take(bucket, fits(*drawn) ? drawn : std::ranges::find_if(bucket, fits));
}

std::optional<EvictionEntry> RandomizedBucketedEvictionQueue::Remove(const Region& region) {
    Bucket& bucket = buckets_[BucketOfRecord(region.recordSize)];
    return Take(bucket, std::ranges::find(bucket, region.offset,
                                          [](const EvictionEntry& entry) { return entry.region.offset; }));
}

std::optional<EvictionEntry> RandomizedBucketedEvictionQueue::Take(Bucket& bucket,
                                                                   Bucket::iterator position) {
    if (position == bucket.end()) return std::nullopt;
    const EvictionEntry entry = *position;
    *position = bucket.back();
    bucket.pop_back();
    return entry;
}

}  // namespace ShaderCache

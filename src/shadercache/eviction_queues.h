#pragma once

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <unordered_map>
#include <vector>

#include "shadercache/key.h"

// Regions of a cache file, sorted into size classes, so that a new entry finds one that it fits into.

namespace ShaderCache {

// The place of an entry in the file.
struct Region {
    u64 offset = 0;      // of the entry's header; 0 if there is no region
    u64 recordSize = 0;  // the length of the longest record that fits

    explicit operator bool() const { return offset != 0; }
};

// The maximum size of compressed data in a record of this size.
u64 CompressedSizeIn(u64 recordSize);

inline constexpr std::size_t SizeBucketCount = 40;
// The size class of `size` bytes of compressed data.
std::size_t SizeBucketIndex(u64 size);
// The size to which `size` bytes of compressed data are padded, so that their region can later hold any data
// of the same class.
u64 SizeBucketCapacity(u64 size);

struct EvictionEntry {
    Region region;
    Key key;  // empty if the region holds no entry
    u32 generation = 0;
};

// Returns the least recently used regions first.
class LRUBucketedEvictionQueue {
  public:
    void Insert(const EvictionEntry& entry);
    // Removes and returns a region that can hold the record, from the smallest class that has one.
    std::optional<EvictionEntry> PopFromBucket(u64 recordSize);
    std::optional<EvictionEntry> Remove(const Region& region);
    void Restamp(const Region& region, u32 generation);

  private:
    // By generation, the most recently used regions first; those of one generation in the order of insertion.
    using Bucket = std::multimap<u32, EvictionEntry, std::greater<>>;

    EvictionEntry Take(Bucket& bucket, Bucket::iterator position);

    std::array<Bucket, SizeBucketCount> buckets_;
    std::unordered_map<u64, Bucket::iterator> byOffset_;
};

// Returns random regions, and only from the size class of the record.
class RandomizedBucketedEvictionQueue {
  public:
    void Insert(const EvictionEntry& entry);
    std::optional<EvictionEntry> PopRandom(u64 recordSize);
    std::optional<EvictionEntry> Remove(const Region& region);

  private:
    using Bucket = std::vector<EvictionEntry>;

    static std::optional<EvictionEntry> Take(Bucket& bucket, Bucket::iterator position);

    std::array<Bucket, SizeBucketCount> buckets_;
    std::mt19937 random_{std::random_device()()};
};

}  // namespace ShaderCache

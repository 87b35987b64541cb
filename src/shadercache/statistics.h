#pragma once

#include <array>
#include <chrono>
#include <limits>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>

#include "shadercache/key.h"

namespace ShaderCache {

// Counts what a cache does, for offline analysis: the destructor writes a file of names and values. Does
// nothing unless it is enabled.
class ShaderCacheStatistics {
  public:
    // `Evict` is the search for an entry's place in the file, whether or not another entry is evicted for it.
    enum class Operation { Find, Store, Evict };

    explicit ShaderCacheStatistics(bool enabled) : enabled_(enabled) {}
    ShaderCacheStatistics(const ShaderCacheStatistics&) = delete;
    ShaderCacheStatistics& operator=(const ShaderCacheStatistics&) = delete;
    ~ShaderCacheStatistics();

    // Runs `work`, which returns whether it succeeded, and records its time.
    template <class Work>
    bool Measure(Operation operation, Work&& work) {
        if (!enabled_) return work();
        const auto start = std::chrono::steady_clock::now();
        const bool succeeded = work();
        RecordTime(operation, std::chrono::steady_clock::now() - start, succeeded);
        return succeeded;
    }
    void RecordTime(Operation operation, std::chrono::nanoseconds time, bool succeeded);
    // `size` bytes of data take up `storedSize` bytes in the file, `padding` of them unused.
    void RecordEntry(const Key& key, u64 size, u64 storedSize, u64 padding);
    void RecordEviction(const Key& key);

    std::string Report() const;

  private:
    static constexpr u64 ChunkSize = 0x100000;
    using CountPerChunk = std::array<u32, 256>;

    struct Times {
        u64 count = 0;
        u64 successes = 0;
        u64 maximum = 0;  // microseconds
        u64 minimum = std::numeric_limits<u64>::max();
        f32 total = 0;  // milliseconds
    };

    void Allocate(u64 size);

    const bool enabled_;
    mutable std::mutex mutex_;
    std::array<Times, 3> times_;
    u64 totalSize_ = 0;
    u64 entryCount_ = 0;
    std::map<u64, u64> paddingBySize_;

    // A model of the file as chunks of 1 MiB: an entry that does not fit into the current chunk starts a new
    // one.
    u64 allocatedSize_ = 0;
    u64 deadSpace_ = 0;
    u64 chunkFill_ = 0;
    u32 chunk_ = 0;
    CountPerChunk entries_ = {};
    CountPerChunk evictions_ = {};
    std::unordered_map<Key, u32, ShortHashOfKey, SameShortHash> chunkOfKey_;
};

}  // namespace ShaderCache

#pragma once

#include <chrono>
#include <condition_variable>
#include <future>
#include <mutex>
#include <vector>

#include "platform/file.h"

// Byte-range locks, through which the processes that share a file take turns.

namespace Utils {

using FileLockMode = platform::LockMode;

// The locks of one open file. Requests for overlapping ranges wait for each other, except for shared ones
// through different objects.
class FileLock {
  public:
    explicit FileLock(platform::File& file) : file_(file) {}

    bool Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode);
    bool Unlock(u64 offset, u64 length);  // must be exactly a range that was locked
    bool LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode);
    bool UnlockWholeFile();

  private:
    struct Range {
        u64 offset;
        u64 length;
        bool operator==(const Range&) const = default;
    };

    bool Claim(const Range& range, std::chrono::steady_clock::time_point deadline);
    void Unclaim(const Range& range);

    platform::File& file_;
    std::mutex mutex_;
    std::condition_variable released_;
    std::vector<Range> claimed_;  // locked through this object, or about to be
};

// Unlocks in its destructor what it has locked.
class FileLockGuard {
  public:
    explicit FileLockGuard(FileLock& lock) : lock_(lock) {}
    FileLockGuard(const FileLockGuard&) = delete;
    FileLockGuard& operator=(const FileLockGuard&) = delete;
    ~FileLockGuard();

    bool Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode);
    // Returns false at once if the guard already holds a lock.
    bool LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode);
    // Returns false unless LockWholeFile has locked the file.
    bool UnlockWholeFile();
    // The guard must exist until the future is ready.
    std::future<bool> LockAsync(std::chrono::milliseconds timeout, FileLockMode mode);

  private:
    struct Region {
        u64 offset;
        u64 length;
    };

    FileLock& lock_;
    std::mutex mutex_;
    bool holdsWholeFile_ = false;
    std::vector<Region> regions_;
};

}  // namespace Utils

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

// The locks of one open file. A range that is held makes every other request for a part of it wait, also one
// through the same file.
class FileLock {
  public:
    explicit FileLock(platform::File& file) : file_(file) {}

    bool Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode);
    bool Unlock(u64 offset, u64 length);  // exactly a range that was locked
    bool LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode);
    bool UnlockWholeFile();

  private:
    struct Range {
        u64 offset;
        u64 length;
        bool operator==(const Range&) const = default;
    };

    bool Claim(const Range& range, std::chrono::steady_clock::time_point deadline);
    void GiveUp(const Range& range);

    platform::File& file_;
    std::mutex mutex_;
    std::condition_variable released_;
    std::vector<Range> claimed_;  // held, or asked for through this file
};

// Releases at its end what it locked.
class FileLockGuard {
  public:
    explicit FileLockGuard(FileLock& lock) : lock_(lock) {}
    FileLockGuard(const FileLockGuard&) = delete;
    FileLockGuard& operator=(const FileLockGuard&) = delete;
    ~FileLockGuard();

    bool Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode);
    // False at once when the guard holds anything.
    bool LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode);
    // False unless the guard holds the whole file.
    bool UnlockWholeFile();
    // The guard must outlive the future's result.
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

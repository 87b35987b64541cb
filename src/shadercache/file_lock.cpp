#include "shadercache/file_lock.h"

#include <algorithm>
#include <limits>
#include <thread>

namespace Utils {

namespace {

constexpr u64 WholeFile = std::numeric_limits<u64>::max();  // whatever the file may grow to

}  // namespace

bool FileLock::Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode) {
    constexpr std::chrono::milliseconds PollingInterval{1};
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    if (!Claim({offset, length}, deadline)) return false;
    while (!file_.TryLock(offset, length, mode)) {
        if (std::chrono::steady_clock::now() >= deadline) {
            Unclaim({offset, length});
            return false;
        }
        std::this_thread::sleep_for(PollingInterval);
    }
    return true;
}

bool FileLock::Unlock(u64 offset, u64 length) {
    if (!file_.Unlock(offset, length)) return false;
    Unclaim({offset, length});
    return true;
}

bool FileLock::LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode) {
    return Lock(0, WholeFile, timeout, mode);
}

bool FileLock::UnlockWholeFile() {
    return Unlock(0, WholeFile);
}

bool FileLock::Claim(const Range& range, std::chrono::steady_clock::time_point deadline) {
    const auto overlaps = [&range](const Range& other) {
        return range.offset < other.offset ? other.offset - range.offset < range.length
                                           : range.offset - other.offset < other.length;
    };
    std::unique_lock lock(mutex_);
    const auto isFree = [&] { return std::ranges::none_of(claimed_, overlaps); };
    if (!released_.wait_until(lock, deadline, isFree)) return false;
    claimed_.push_back(range);
    return true;
}

void FileLock::Unclaim(const Range& range) {
    std::lock_guard lock(mutex_);
    std::erase(claimed_, range);
    released_.notify_all();
}

FileLockGuard::~FileLockGuard() {
    std::lock_guard lock(mutex_);
    if (holdsWholeFile_) lock_.UnlockWholeFile();
    for (const Region& region : regions_) lock_.Unlock(region.offset, region.length);
}

bool FileLockGuard::Lock(u64 offset, u64 length, std::chrono::milliseconds timeout, FileLockMode mode) {
    std::lock_guard lock(mutex_);
    regions_.reserve(regions_.size() + 1);  // so that push_back cannot fail
    if (!lock_.Lock(offset, length, timeout, mode)) return false;
    regions_.push_back({offset, length});
    return true;
}

bool FileLockGuard::LockWholeFile(std::chrono::milliseconds timeout, FileLockMode mode) {
    std::lock_guard lock(mutex_);
    if (holdsWholeFile_ || !regions_.empty()) return false;
    holdsWholeFile_ = lock_.LockWholeFile(timeout, mode);
    return holdsWholeFile_;
}

bool FileLockGuard::UnlockWholeFile() {
    std::lock_guard lock(mutex_);
    if (!holdsWholeFile_ || !regions_.empty() || !lock_.UnlockWholeFile()) return false;
    holdsWholeFile_ = false;
    return true;
}

std::future<bool> FileLockGuard::LockAsync(std::chrono::milliseconds timeout, FileLockMode mode) {
    return std::async([=, this] { return Lock(0, WholeFile, timeout, mode); });
}

}  // namespace Utils

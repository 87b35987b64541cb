#include "shadercache/statistics.h"

#include <algorithm>
#include <fstream>
#include <ranges>

#include "platform/file.h"
#include "platform/path.h"
#include "platform/process.h"

namespace ShaderCache {

namespace {

constexpr char Folder[] = "C:\\Orvex\\vrdx\\ShaderCacheStats";

std::string ReportPath() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::string(Folder).append("\\CacheStats_") + std::to_string(platform::ProcessId()) + '_' +
           std::string(platform::FileName(platform::ExecutablePath())) + '_' +
           std::to_string(std::chrono::nanoseconds(now).count()) + ".csv";
}

template <class Range>
std::string List(const Range& values) {
    std::string text;
    for (const auto& value : values) text += std::to_string(value) + ',';
    return text;
}

}  // namespace

ShaderCacheStatistics::~ShaderCacheStatistics() {
    if (!enabled_) return;
    try {
        platform::CreateFolder(Folder);
        std::ofstream(platform::HostPath(ReportPath()), std::ios::app) << Report();
    } catch (...) {  // a missing report must not disturb the application
    }
}

void ShaderCacheStatistics::RecordTime(Operation operation, std::chrono::nanoseconds time, bool succeeded) {
    const u64 microseconds = static_cast<u64>(time.count()) / 1000;
    std::lock_guard lock(mutex_);
    Times& times = times_[static_cast<std::size_t>(operation)];
    ++times.count;
    times.successes += succeeded;
    times.maximum = std::max(times.maximum, microseconds);
    times.minimum = std::min(times.minimum, microseconds);
    times.total += static_cast<f32>(microseconds) / 1000;
}

void ShaderCacheStatistics::RecordEntry(const Key& key, u64 size, u64 storedSize, u64 padding) {
    if (!enabled_) return;
    std::lock_guard lock(mutex_);
    totalSize_ += size;
    ++entryCount_;
    if (padding != 0) paddingBySize_[storedSize] += padding;
    Allocate(storedSize);
    chunkOfKey_[key] = chunk_;
    if (chunk_ < entries_.size()) ++entries_[chunk_];
}

void ShaderCacheStatistics::Allocate(u64 size) {
    if (chunkFill_ + size > ChunkSize) {
        const u64 unused = ChunkSize - std::min(chunkFill_, ChunkSize);
        deadSpace_ += unused;
        allocatedSize_ += unused;
        chunkFill_ = 0;
        ++chunk_;
    }
    allocatedSize_ += size;
    chunkFill_ += size;
}

void ShaderCacheStatistics::RecordEviction(const Key& key) {
    if (!enabled_) return;
    std::lock_guard lock(mutex_);
    const auto chunk = chunkOfKey_.find(key);
    if (chunk != chunkOfKey_.end() && chunk->second < evictions_.size()) ++evictions_[chunk->second];
}

std::string ShaderCacheStatistics::Report() const {
    std::lock_guard lock(mutex_);
    const auto& [find, store, evict] = times_;
    const auto minimum = [](const Times& times) { return times.count != 0 ? times.minimum : 0; };
    const auto average = [](const Times& times) {
        return times.count != 0 ? static_cast<u64>(times.total * 1000 / static_cast<f32>(times.count)) : 0;
    };

    std::string text;
    const auto line = [&text](const char* name, const auto& value) {
        if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(value)>>) {
            text += name + (',' + std::to_string(value)) + '\n';
        } else {
            text += name + (',' + List(value)) + '\n';
        }
    };
    line("FindImplRequestCount", find.count);
    line("FindImplTotalProcessing_ms", find.total);
    line("FindImplMinProcessingTime_us", minimum(find));
    line("FindImplMaxProcessingTime_us", find.maximum);
    line("FindImplAvgProcessing_us", average(find));
    line("NumSCacheHits", find.successes);
    line("NumSCacheMisses", find.count - find.successes);
    line("StoreImplRequestCount", store.count);
    line("StoreImplSuccessfullStoreCount", store.successes);
    line("StoreImplUnsuccessfullStoreCount", store.count - store.successes);
    line("StoreImplTotalProcessing_ms", store.total);
    line("StoreImplMinProcessingTime_us", minimum(store));
    line("StoreImplMaxProcessingTime_us", store.maximum);
    line("StoreImplAvgProcessing_us", average(store));
    line("Stage1EvictionRequestCount", evict.count);
    line("Stage1EvictMaxProcessingTime_us", evict.maximum);
    line("Stage1EvictionAvgProcessing_us", average(evict));
    line("Stage1EvictionTotalProcessing_ms", evict.total);
    line("TotalCacheSize_uncompressed", totalSize_);
    line("NumShaderBlobsInCache", entryCount_);
    line("AllocatorCacheSize_compressed", allocatedSize_);
    line("AllocatorDeadspace_compressed", deadSpace_);
    line("AllocatorEntryDistribution", entries_);
    line("AllocatorEvictionDistribution", evictions_);
    line("InternalFragmentationBucketSizes", std::views::keys(paddingBySize_));
    line("InternalFragmentation", std::views::values(paddingBySize_));
    return text;
}

}  // namespace ShaderCache

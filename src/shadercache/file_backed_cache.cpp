#include "shadercache/file_backed_cache.h"

#include <exception>
#include <utility>

#include "platform/path.h"
#include "shadercache/errors.h"
#include "shadercache/folder.h"
#include "shadercache/location.h"

namespace ShaderCache {

namespace {

void LockOrThrow(Utils::FileLockGuard& lock) {
    constexpr std::chrono::milliseconds Timeout{1000};
    if (!lock.LockWholeFile(Timeout, Utils::FileLockMode::Exclusive)) {
        throw ShaderCacheFileBackedException("Failed locking file.");
    }
}

// Throws if the file has become shorter than `size`: a process has cut it without taking its lock.
Buffer ReadWhole(const CacheFile& file, u64 size) {
    Buffer image(size);
    if (file.Read(0, {image.Data(), size}) != size) throw ShaderCacheFileBackedCorruptedCacheFileException();
    return image;
}

}  // namespace

ShaderCacheFileBacked::ShaderCacheFileBacked(const DeviceIdentifier& device, ApiClient client,
                                             const ShaderCacheConfig& config)
    : IShaderCache(config),
      device_(device),
      client_(client),
      policy_(EvictionPolicy::MakeEvictionPolicy(config.EvictionPolicyKind)) {}

bool ShaderCacheFileBacked::DoInitialize(const std::string& applicationName,
                                         const std::optional<std::string>& rootFolder) {
    constexpr std::size_t LongestPath = 260;  // UTF-16 code units
    const std::optional<std::string> folder = rootFolder ? rootFolder : GetShaderCacheRootPath();
    if (!folder || !CreateDirectoryTree(*folder)) return false;
    const std::string name = BuildShaderCacheFileTag(applicationName, client_, device_);
    const std::string path = *folder + '\\' + name;
    if (platform::Wide(path).size() > LongestPath) return false;

    try {
        file_ = std::make_unique<CacheFile>(path);
    } catch (const CacheFileOpeningFailedException&) {
        return true;  // the cache exists, but stays unavailable
    }
    isInitialized_ = RemoveStaleCacheFiles(*folder, name);
    if (!isInitialized_) return true;
    try {
        LoadAtOpening();
    } catch (const ShaderCacheFileBackedException&) {
        // Another process is busy with the file. The first store loads it.
    }
    return true;
}

// Holds the file's lock only while it reads the file: inflating takes longest, and other processes would give
// up waiting.
void ShaderCacheFileBacked::LoadAtOpening() {
    const std::lock_guard operation(writing_);
    Utils::FileLockGuard lock(file_->GetFileLock());
    LockOrThrow(lock);
    const std::optional<Buffer> image = ReadFileImage();
    const auto status = file_->GetStatus();
    lock.UnlockWholeFile();
    if (image) LoadEntries(*image);
    seen_ = status;
}

ShaderCacheFileBacked::FileSession::FileSession(ShaderCacheFileBacked& cache)
    : cache_(cache), lock_(cache.file_->GetFileLock()) {
    LockOrThrow(lock_);
    if (!cache.IsFileUnchanged()) cache.ReloadFromFile();
    cache.seen_.reset();
}

ShaderCacheFileBacked::FileSession::~FileSession() {
    // After an exception `seen_` usually stays empty, so that the file is loaded again.
    if (std::uncaught_exceptions() == 0) cache_.seen_ = cache_.file_->GetStatus();
}

bool ShaderCacheFileBacked::DoIsAvailable() const {
    return isInitialized_ && !isFull_;
}

bool ShaderCacheFileBacked::DoFind(const Key& key, Buffer& data) {
    const std::shared_lock lock(tableMutex_);
    const auto entry = entries_.find(key);
    if (entry == entries_.end()) return false;
    data = entry->second.data;
    return true;
}

bool ShaderCacheFileBacked::DoStore(const Key& key, Buffer data) {
    const StoreMode mode = GetConfiguration().StoreMode;
    if (!IsAvailable() || data.Size() == 0) return false;

    const std::lock_guard operation(writing_);
    // Compresses before the file is locked: that takes longest, and other processes need not wait for it.
    EncodedEntry encoded(key, data.Bytes(), mode == StoreMode::Compressed ? &deflater_ : nullptr);
    const FileSession session(*this);
    const auto known = entries_.find(key);
    if (known != entries_.end()) {
        const bool isRewritten = mode == StoreMode::Updated && known->second.data.Size() == data.Size();
        if (isRewritten) WriteEntry(key, std::move(data), encoded);
        return false;
    }
    if (mode == StoreMode::Compressed || mode == StoreMode::Updated) {
        WriteEntry(key, std::move(data), encoded);
    } else {
        ShaderCacheEntry entry{.data = std::move(data)};
        const std::lock_guard lock(tableMutex_);
        entries_[key] = std::move(entry);
    }
    return true;
}

bool ShaderCacheFileBacked::DoUpdate(const Key& key, Buffer data) {
    if (!IsAvailable()) return false;
    EncodedEntry encoded(key, data.Bytes(), nullptr);
    const std::lock_guard operation(writing_);
    const FileSession session(*this);
    return entries_.contains(key) && WriteEntry(key, std::move(data), encoded);
}

bool ShaderCacheFileBacked::DoMarkForEviction(const Key& key) {
    const std::lock_guard operation(writing_);
    const auto entry = entries_.find(key);
    if (entry == entries_.end()) return true;
    policy_->OnEntryRemoved(entry->second.region);
    Statistics().RecordEviction(key);
    const std::lock_guard lock(tableMutex_);
    entries_.erase(entry);
    return true;
}

bool ShaderCacheFileBacked::DoQueueForUpdate(const Key& key) {
    const std::lock_guard operation(writing_);
    policy_->QueueForUpdate(key);
    return true;
}

bool ShaderCacheFileBacked::DoMarkForUpdate() {
    const std::lock_guard operation(writing_);
    if (!isInitialized_ || !policy_->HasPendingWork()) return true;
    const FileSession session(*this);
    policy_->FlushPendingUpdates(entries_, *file_);
    return true;
}

bool ShaderCacheFileBacked::LoadFromFile(const std::string& path) {
    const std::lock_guard operation(writing_);
    file_ = std::make_unique<CacheFile>(path);
    isInitialized_ = true;
    seen_.reset();
    loadedKeys_.clear();
    nextLoadedKey_ = 0;

    Utils::FileLockGuard lock(file_->GetFileLock());
    LockOrThrow(lock);
    const u64 size = file_->GetSize();
    if (size > GetConfiguration().MaxCacheFileSize)
        throw ShaderCacheFileBackedException("Size of the file exceeds maximum size of cache file.");
    const Buffer image = ReadWhole(*file_, size);
    lock.UnlockWholeFile();

    FileContents contents = ReadEntries(image.Bytes());
    const bool hasWrongChecksum = contents.end < size && contents.damage.empty();
    if (size == 0 || hasWrongChecksum) throw ShaderCacheFileBackedException("Failed deserializing.");
    policy_->ForgetRegions();
    TakeEntries(std::move(contents.entries));
    for (const auto& [key, entry] : entries_) loadedKeys_.push_back(key);
    return true;
}

bool ShaderCacheFileBacked::GetNextEntry(Key& key, Buffer& data) {
    const std::lock_guard operation(writing_);
    while (nextLoadedKey_ < loadedKeys_.size()) {
        const Key& next = loadedKeys_[nextLoadedKey_++];
        if (!DoFind(next, data)) continue;  // evicted since
        key = next;
        return true;
    }
    nextLoadedKey_ = 0;
    return false;
}

bool ShaderCacheFileBacked::IsFileUnchanged() const {
    return seen_ && seen_ == file_->GetStatus();
}

void ShaderCacheFileBacked::ReloadFromFile() {
    if (const std::optional<Buffer> image = ReadFileImage()) LoadEntries(*image);
}

std::optional<Buffer> ShaderCacheFileBacked::ReadFileImage() {
    seen_.reset();
    endIsDamaged_ = false;
    policy_->ForgetRegions();
    const u64 size = file_->GetSize();
    if (size > GetConfiguration().MaxCacheFileSize) {
        // A file that has become too large is not used any more. What was read from it stays in memory.
        for (auto& [key, entry] : entries_) entry.region = {};
        end_ = size;
        return std::nullopt;
    }
    Buffer image = ReadWhole(*file_, size);
    if (CheckFileHeader(image.Bytes(), device_, GetConfiguration().CompareBuildStamp).empty()) return image;
    ResetCorruptedFile();
    return std::nullopt;
}

// A process that dies while it appends an entry leaves half of it. The entries before any damage are kept,
// and the next append cuts the file there.
void ShaderCacheFileBacked::LoadEntries(const Buffer& image) {
    FileContents contents = ReadEntries(image.Bytes());
    TakeEntries(std::move(contents.entries));
    end_ = contents.end;
    endIsDamaged_ = end_ < image.Size();
}

void ShaderCacheFileBacked::TakeEntries(std::vector<StoredEntry> stored) {
    EntryTable entries;
    entries.reserve(stored.size());
    for (StoredEntry& each : stored) {
        const Region region{each.offset, each.header.recordSize};
        if (each.IsDead()) {
            policy_->OnDeadSpace(region);
            continue;
        }
        const auto [place, isNew] = entries.try_emplace(each.header.key);
        if (!isNew) policy_->OnEntryRemoved(place->second.region);  // the last entry of a key counts
        place->second = {std::move(each.data), region, each.header.generation};
        policy_->OnEntryLoaded(place->first, region, place->second.generation);
    }
    const std::lock_guard lock(tableMutex_);
    entries_.swap(entries);
}

void ShaderCacheFileBacked::ResetCorruptedFile() {
    RewriteHeader(*file_, device_);
    TakeEntries({});
    end_ = sizeof(CacheFileHeader);
}

bool ShaderCacheFileBacked::WriteEntry(const Key& key, Buffer data, EncodedEntry& encoded) {
    const u64 recordSize = encoded.RecordSize();
    const EvictionPolicy::Placement place = FindPlace(key, recordSize);
    if (place.region) {
        WriteAt(place, key, encoded);
        Statistics().RecordEntry(key, data.Size(), place.region.recordSize,
                                 place.region.recordSize - recordSize);
    }

    ShaderCacheEntry entry{std::move(data), place.region, place.generation};
    const std::lock_guard lock(tableMutex_);
    if (place.victim) entries_.erase(*place.victim);
    entries_[key] = std::move(entry);
    return static_cast<bool>(place.region);
}

EvictionPolicy::Placement ShaderCacheFileBacked::FindPlace(const Key& key, u64 recordSize) {
    const auto known = entries_.find(key);
    if (known == entries_.end() || !known->second.region) return AllocatePlace(key, recordSize);
    Region& region = known->second.region;
    if (region.recordSize >= recordSize) return {.region = region, .generation = known->second.generation};
    // If the new entry cannot be written, no entry is better than old data.
    MarkEntryDead(*file_, region.offset);
    policy_->OnEntryRemoved(region);
    region = {};
    return AllocatePlace(key, recordSize);
}

EvictionPolicy::Placement ShaderCacheFileBacked::AllocatePlace(const Key& key, u64 recordSize) {
    const u64 used = end_ + sizeof(ShaderHeader), maximum = GetConfiguration().MaxCacheFileSize;
    const u64 room = maximum > used ? maximum - used : 0;
    EvictionPolicy::Placement place;
    Statistics().Measure(ShaderCacheStatistics::Operation::Evict, [&] {
        place = policy_->Allocate(key, recordSize, room);
        return place.victim.has_value();
    });
    if (place.victim) Statistics().RecordEviction(*place.victim);
    if (place.region) return place;
    if (place.region.recordSize <= room) {
        place.region.offset = end_;
    } else {
        isFull_ = !policy_->CanMakeRoom();
    }
    return place;
}

void ShaderCacheFileBacked::WriteAt(const EvictionPolicy::Placement& place, const Key& key,
                                    EncodedEntry& encoded) {
    const auto& [offset, recordSize] = place.region;
    if (recordSize > encoded.RecordSize()) encoded.PadRecord(recordSize);
    encoded.SetGeneration(place.generation);

    const bool isAppended = offset == end_;
    if (isAppended && endIsDamaged_) {
        file_->SetEndOfFile(end_);
        endIsDamaged_ = false;
    }
    try {
        file_->Write(offset, encoded.Bytes());
    } catch (const CacheFileFullException&) {
        {
            const std::lock_guard lock(tableMutex_);
            entries_.erase(key);  // the file has no older entry of this key either
        }
        seen_ = file_->GetStatus();  // the members still match the file: the next store need not load it
        throw;
    }
    if (!isAppended) return;
    end_ += encoded.Bytes().size();
    policy_->OnEntryLoaded(key, place.region, place.generation);
}

}  // namespace ShaderCache

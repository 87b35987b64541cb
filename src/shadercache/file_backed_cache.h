#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

#include "shadercache/cache_file.h"
#include "shadercache/device_identifier.h"
#include "shadercache/entry.h"
#include "shadercache/eviction_policy.h"
#include "shadercache/file_format.h"
#include "shadercache/servicing.h"
#include "shadercache/shader_cache.h"

namespace ShaderCache {

// A cache in one file, which any number of processes use at once. Each process also has the entries in
// memory, as it last read or wrote them, so lookups never touch the file. A writer locks the whole file, and
// first loads it again if another process has changed it.
class ShaderCacheFileBacked final : public IShaderCache, public IShaderCacheServicing {
  public:
    ShaderCacheFileBacked(const DeviceIdentifier& device, ApiClient client, const ShaderCacheConfig& config);
    ~ShaderCacheFileBacked() override { WaitUntilQueueDrained(); }

    bool LoadFromFile(const std::string& path) override;
    bool GetNextEntry(Key& key, Buffer& data) override;

  private:
    // Locks the file against other processes. While a session exists, the members below match the file. The
    // caller must hold `writing_`.
    class FileSession {
      public:
        explicit FileSession(ShaderCacheFileBacked& cache);
        ~FileSession();

      private:
        ShaderCacheFileBacked& cache_;
        Utils::FileLockGuard lock_;
    };

    bool DoInitialize(const std::string& applicationName,
                      const std::optional<std::string>& rootFolder) override;
    bool DoIsAvailable() const override;
    bool DoFind(const Key& key, Buffer& data) override;
    bool DoStore(const Key& key, Buffer data) override;
    bool DoUpdate(const Key& key, Buffer data) override;
    bool DoMarkForEviction(const Key& key) override;
    bool DoQueueForUpdate(const Key& key) override;
    bool DoMarkForUpdate() override;

    void LoadAtOpening();
    void LoadEntries(const Buffer& image);
    void TakeEntries(std::vector<StoredEntry> stored);

    // The functions below need the file's lock.
    bool IsFileUnchanged() const;
    void ReloadFromFile();
    // Returns nothing if there is nothing to load: the file is too large, or had to be reset.
    std::optional<Buffer> ReadFileImage();
    void ResetCorruptedFile();
    // Returns false if the file has no place for the entry, which is then only in memory.
    bool WriteEntry(const Key& key, Buffer data, EncodedEntry& encoded);
    EvictionPolicy::Placement FindPlace(const Key& key, u64 recordSize);
    EvictionPolicy::Placement AllocatePlace(const Key& key, u64 recordSize);
    void WriteAt(const EvictionPolicy::Placement& place, const Key& key, EncodedEntry& encoded);

    const DeviceIdentifier device_;
    const ApiClient client_;
    std::atomic<bool> isInitialized_ = false;
    std::atomic<bool> isFull_ = false;  // set when the file is full, and never reset
    std::unique_ptr<CacheFile> file_;

    // Held by every operation that changes anything. The locks are taken in this order: `writing_`, the lock
    // of the file, `tableMutex_`.
    std::mutex writing_;
    std::optional<platform::File::Status> seen_;  // of the file, when this cache last read or wrote it
    u64 end_ = 0;                                 // where the readable entries of the file end
    bool endIsDamaged_ = false;                   // whether unreadable data follows
    std::unique_ptr<EvictionPolicy::IEvictionPolicy> policy_;
    Deflater deflater_;
    std::vector<Key> loadedKeys_;  // the entries that LoadFromFile found, for GetNextEntry
    std::size_t nextLoadedKey_ = 0;

    std::shared_mutex tableMutex_;  // guards `entries_`; lookups take only this lock
    EntryTable entries_;
};

}  // namespace ShaderCache

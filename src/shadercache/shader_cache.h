#pragma once

#include <future>
#include <optional>
#include <string>

#include "shadercache/buffer.h"
#include "shadercache/command_queue.h"
#include "shadercache/config.h"
#include "shadercache/key.h"
#include "shadercache/statistics.h"

namespace ShaderCache {

// A future that already has its result.
std::future<bool> Ready(bool result);

// The base of all disk caches. Its operations never throw; those that write run at once or on the cache's own
// thread, as configured. A derived class does the work. Its destructor must call WaitUntilQueueDrained,
// because queued operations still use it.
class IShaderCache {
  public:
    explicit IShaderCache(const ShaderCacheConfig& config);
    virtual ~IShaderCache() = default;
    IShaderCache(const IShaderCache&) = delete;
    IShaderCache& operator=(const IShaderCache&) = delete;

    // Returns false on failure. If only the file cannot be opened, returns true, but the cache is
    // unavailable.
    bool Initialize(const std::string& applicationName, const std::optional<std::string>& rootFolder);
    bool IsAvailable() const;
    bool Find(const Key& key, Buffer& data);

    // Callers may drop the futures: the operations are carried out all the same.
    std::future<bool> Store(const Key& key, Buffer data);   // true for a new key
    std::future<bool> Update(const Key& key, Buffer data);  // false for a new key, or if the file is full
    std::future<bool> MarkForEviction(const Key& key);
    std::future<bool> QueueForUpdate(const Key& key);  // records that the key was used
    std::future<bool> MarkForUpdate();                 // writes the pending marks of evictions and uses
    void WaitUntilQueueDrained();

    const ShaderCacheConfig& GetConfiguration() const { return config_; }

  protected:
    ShaderCacheStatistics& Statistics() { return statistics_; }

  private:
    virtual bool DoInitialize(const std::string& applicationName,
                              const std::optional<std::string>& rootFolder) = 0;
    virtual bool DoIsAvailable() const = 0;
    virtual bool DoFind(const Key& key, Buffer& data) = 0;
    virtual bool DoStore(const Key& key, Buffer data) = 0;
    virtual bool DoUpdate(const Key& key, Buffer data) = 0;
    virtual bool DoMarkForEviction(const Key& key) = 0;
    virtual bool DoQueueForUpdate(const Key& key) = 0;
    virtual bool DoMarkForUpdate() = 0;

    template <class Operation>
    std::future<bool> Run(Operation operation);

    const ShaderCacheConfig config_;
    ShaderCacheStatistics statistics_;
    std::optional<CommandQueue> queue_;
};

}  // namespace ShaderCache

#include "shadercache/device_cache.h"

#include <map>
#include <utility>

#include "base/failure.h"
#include "platform/process.h"
#include "shadercache/file_backed_cache.h"

namespace BRIVO {

namespace {

using ShaderCache::ApiClient;
using ShaderCache::DeviceIdentifier;
using ShaderCache::IShaderCache;

// The open caches of the process. Each stays open as long as a device uses it.
using ShaderCacheRegistry = std::map<std::pair<DeviceIdentifier, ApiClient>, std::weak_ptr<IShaderCache>>;

std::shared_ptr<IShaderCache> GetOrCreateShaderCache(const DeviceIdentifier& device, ApiClient client,
                                                     const std::optional<std::string>& rootFolder) {
    static std::mutex mutex;  // held while a cache opens, so that a second device waits for that one
    static ShaderCacheRegistry caches;

    const std::lock_guard lock(mutex);
    std::weak_ptr<IShaderCache>& known = caches[{device, client}];
    if (std::shared_ptr<IShaderCache> cache = known.lock()) return cache;
    const auto cache = std::make_shared<ShaderCache::ShaderCacheFileBacked>(device, client,
                                                                            ShaderCache::ShaderCacheConfig());
    if (!cache->Initialize(platform::ProgramName(), rootFolder)) return nullptr;
    known = cache;
    return cache;
}

}  // namespace

void OpenShaderCacheForDevice(ShaderCacheSlot& slot, const ddi::FrontEndAdapterBlock& adapter) {
    std::call_once(slot.opened, [&] {
        // System services do not use cache files, nor do processes whose account is unknown.
        if (platform::ProcessAccount() != platform::Account::Ordinary) return;
        const DeviceIdentifier device{adapter.platform.deviceId,
                                      adapter.platform.revisionId,
                                      {adapter.pciAddress[0], adapter.pciAddress[1], adapter.pciAddress[2]}};
        static_cast<void>(
            Guard([&] { slot.cache = GetOrCreateShaderCache(device, ApiClient::D3D12, slot.rootFolder); }));
    });
}

bool IsShaderCacheAvailable(const ShaderCacheSlot& slot) {
    return slot.cache != nullptr && slot.cache->IsAvailable();
}

bool FindInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key, ShaderCache::Buffer& data) {
    return slot.cache != nullptr && slot.cache->Find(key, data);
}

std::future<bool> StoreInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key,
                                     ShaderCache::Buffer data) {
    return slot.cache != nullptr ? slot.cache->Store(key, std::move(data)) : ShaderCache::Ready(false);
}

}  // namespace BRIVO

#pragma once

#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "ddi/front_end_block.h"
#include "shadercache/shader_cache.h"

namespace BRIVO {

// A device's use of the disk caches of the process. Devices of the same adapter share one cache, which is
// closed when the last of these devices is destroyed.
struct ShaderCacheSlot {
    std::once_flag opened;  // set even if opening fails: a device tries only once
    std::shared_ptr<ShaderCache::IShaderCache> cache;
    std::optional<std::string> rootFolder;  // used in place of the user's folder for cache files
};

// Must be called before the slot is used. Only the first call has an effect.
void OpenShaderCacheForDevice(ShaderCacheSlot& slot, const ddi::FrontEndAdapterBlock& adapter);

bool IsShaderCacheAvailable(const ShaderCacheSlot& slot);
bool FindInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key, ShaderCache::Buffer& data);
std::future<bool> StoreInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key,
                                     ShaderCache::Buffer data);

}  // namespace BRIVO

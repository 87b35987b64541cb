#pragma once

#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "ddi/front_end_block.h"
#include "shadercache/shader_cache.h"

namespace BRIVO {

// A device's share in the disk caches of the process. Devices of the same adapter share one cache, which
// closes with the last of them.
struct ShaderCacheSlot {
    std::once_flag opened;  // successfully or not: a device tries once
    std::shared_ptr<ShaderCache::IShaderCache> cache;
    std::optional<std::string> rootFolder;  // used in place of the user's folder for cache files
};

// Any use of the slot begins with this; only the first call does anything.
void OpenShaderCacheForDevice(ShaderCacheSlot& slot, const ddi::FrontEndAdapterBlock& adapter);

bool IsShaderCacheAvailable(const ShaderCacheSlot& slot);
bool FindInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key, ShaderCache::Buffer& data);
std::future<bool> StoreInShaderCache(const ShaderCacheSlot& slot, const ShaderCache::Key& key,
                                     ShaderCache::Buffer data);

}  // namespace BRIVO

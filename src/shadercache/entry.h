#pragma once

#include <unordered_map>

#include "shadercache/buffer.h"
#include "shadercache/eviction_queues.h"
#include "shadercache/key.h"

namespace ShaderCache {

struct ShaderCacheEntry {
    Buffer data;
    Region region;  // empty if the entry is only in memory
    u32 generation = 0;
};

using EntryTable = std::unordered_map<Key, ShaderCacheEntry, ShortHashOfKey, SameShortHash>;

}  // namespace ShaderCache

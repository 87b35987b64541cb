#pragma once

#include "base/types.h"

namespace ShaderCache {

enum class ApiClient : u32 { D3D11Profiler = 0, D3D11 = 1, Vulkan = 2, D3D12 = 3, OpenGL = 4 };

enum class ExecutionMode : u32 {
    Immediate = 0,
    Queued = 1,  // operations that write run on the cache's own thread
};

enum class EvictionPolicyKind : u8 { None = 0, LRUBucketed = 1, RandomizedBucketed = 2 };

enum class StoreMode : u32 {
    Compressed = 0,  // entries are compressed; storing a known key again has no effect
    Updated = 1,     // entries are raw; storing a known key again replaces data of the same size
    InMemory = 2,    // a new entry reaches the file only if it is updated
};

struct ShaderCacheConfig {
    ShaderCache::ExecutionMode ExecutionMode = ShaderCache::ExecutionMode::Immediate;
    u64 MaxCacheFileSize = 0x10000000;  // larger files are not loaded, and no file grows beyond this size
    ShaderCache::EvictionPolicyKind EvictionPolicyKind = ShaderCache::EvictionPolicyKind::None;
    ShaderCache::StoreMode StoreMode = ShaderCache::StoreMode::Compressed;
    bool CompareBuildStamp = true;
    bool StatisticsEnabled = false;
};

}  // namespace ShaderCache

#pragma once

#include <string>

#include "shadercache/buffer.h"
#include "shadercache/key.h"

namespace ShaderCache {

// For tools that look into a cache file of any device and build. The driver itself has no use for it.
class IShaderCacheServicing {
  public:
    // Makes the file the cache's own, and takes its entries up to the first damaged one. Throws for a file
    // that is empty, too large or locked, and for a wrong checksum.
    virtual bool LoadFromFile(const std::string& path) = 0;
    // Gives each of those entries once, then answers false and starts again.
    virtual bool GetNextEntry(Key& key, Buffer& data) = 0;

  protected:
    ~IShaderCacheServicing() = default;
};

}  // namespace ShaderCache

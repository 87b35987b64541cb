#pragma once

#include <string>

#include "shadercache/buffer.h"
#include "shadercache/key.h"

namespace ShaderCache {

// For tools that read a cache file of any device and build. The driver itself does not use this.
class IShaderCacheServicing {
  public:
    // Opens the file in place of the cache's own and loads its entries up to the first damaged one. Throws if
    // the file cannot be read, is empty, too large or locked, or if a checksum is wrong.
    virtual bool LoadFromFile(const std::string& path) = 0;
    // Gets the next of the loaded entries. After the last one, returns false and starts again.
    virtual bool GetNextEntry(Key& key, Buffer& data) = 0;

  protected:
    ~IShaderCacheServicing() = default;
};

}  // namespace ShaderCache

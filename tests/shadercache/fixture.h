#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "platform/path.h"
#include "shadercache/file_backed_cache.h"
#include "shadercache/location.h"
#include "sim/machine.h"

namespace ShaderCache {

inline constexpr DeviceIdentifier Device{0x1234, 0x0A, {0, 2, 0}};
inline constexpr u64 EmptyFileSize = sizeof(CacheFileHeader);

inline Key KeyOf(u64 number) {
    Hash256 content = {};
    std::memcpy(content.bytes.data(), &number, sizeof number);
    return Key(content);
}

inline Buffer BytesOf(std::string_view text) {
    return Buffer({reinterpret_cast<const u8*>(text.data()), text.size()});
}

// Data that is different for each `number`, in every word, and hardly compressible.
inline Buffer DataOf(u64 number, u64 size) {
    Buffer data(size);
    for (u64 i = 0; i < size; ++i) {
        const u64 word = (number * 1000003 + i / 8 + 1) * 0x9E3779B97F4A7C15;
        data.Data()[i] = static_cast<u8>(word >> i % 8 * 8);
    }
    return data;
}

class CacheTest : public testing::Test {
  protected:
    std::shared_ptr<ShaderCacheFileBacked> Open(const ShaderCacheConfig& config = {}) {
        auto cache = std::make_shared<ShaderCacheFileBacked>(Device, ApiClient::D3D12, config);
        EXPECT_TRUE(cache->Initialize("game", "C:\\cache"));
        return cache;
    }

    static std::string PathOfFile() {
        return "C:\\cache\\" + BuildShaderCacheFileTag("game", ApiClient::D3D12, Device);
    }
    std::string FolderOnHost() const { return machine_.DriveC() / "cache"; }
    std::string FileOnHost() const { return platform::HostPath(PathOfFile()); }
    std::vector<u8> ReadFile() const {
        std::ifstream file(FileOnHost(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void WriteFile(const std::vector<u8>& bytes) const {
        std::filesystem::create_directories(FolderOnHost());
        std::filesystem::remove(FileOnHost());  // much faster than overwriting it
        std::ofstream file(FileOnHost(), std::ios::binary);
        file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }

    sim::Machine machine_;
};

inline bool Has(IShaderCache& cache, const Key& key, const Buffer& expected) {
    Buffer found;
    return cache.Find(key, found) && found == expected;
}

}  // namespace ShaderCache

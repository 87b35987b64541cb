#include "shadercache/device_cache.h"

#include <thread>

#include "platform/control.h"
#include "tests/shadercache/fixture.h"

namespace BRIVO {
namespace {

using ShaderCache::Buffer;
using ShaderCache::BytesOf;
using ShaderCache::KeyOf;

class DeviceCacheThreadsTest : public testing::Test {
  protected:
    DeviceCacheThreadsTest() {
        std::filesystem::create_directories(machine_.DriveC() / "me/Local");
        platform::control::SetLocalAppDataFolder("C:\\me\\Local");
        platform::control::SetExecutablePath("C:\\Games\\My.Game.exe");
        adapter_.platform.deviceId = 0x1234;
        adapter_.platform.revisionId = 0x0A;
        adapter_.pciAddress[1] = 2;
    }

    std::filesystem::path Folder() const { return machine_.DriveC() / "me/LocalLow/Orvex/ShaderCache"; }

    sim::Machine machine_;
    ddi::FrontEndAdapterBlock adapter_ = {};
};

TEST_F(DeviceCacheThreadsTest, DevicesOfOneAdapterShareACache) {
    {
        ShaderCacheSlot first, second;
        std::thread other([&] { OpenShaderCacheForDevice(second, adapter_); });
        OpenShaderCacheForDevice(first, adapter_);
        other.join();
        EXPECT_EQ(first.cache, second.cache);
        EXPECT_TRUE(IsShaderCacheAvailable(first));
        EXPECT_TRUE(StoreInShaderCache(first, KeyOf(1), BytesOf("program")).get());
        Buffer found;
        EXPECT_TRUE(FindInShaderCache(second, KeyOf(1), found));
        EXPECT_EQ(found, BytesOf("program"));

        ShaderCacheSlot otherAdapter;
        adapter_.pciAddress[1] = 3;
        OpenShaderCacheForDevice(otherAdapter, adapter_);
        EXPECT_FALSE(FindInShaderCache(otherAdapter, KeyOf(1), found));
        adapter_.pciAddress[1] = 2;
    }
    EXPECT_TRUE(std::filesystem::exists(
        Folder() /
        ShaderCache::BuildShaderCacheFileTag("My.Game", ShaderCache::ApiClient::D3D12, ShaderCache::Device)));
    ShaderCacheSlot later;
    OpenShaderCacheForDevice(later, adapter_);
    EXPECT_EQ(later.cache.use_count(), 1) << "the cache is destroyed with its last device";
    Buffer found;
    EXPECT_TRUE(FindInShaderCache(later, KeyOf(1), found));
}

TEST_F(DeviceCacheThreadsTest, ProgramsInALongFolderHaveCachesOfTheirOwn) {
    std::string folder = "C:\\";
    for (int i = 0; i < 100; ++i) folder += "\u620F";  // three bytes each
    for (const std::string name : {"One", "Two"}) {
        platform::control::SetExecutablePath(folder + '\\' + name + ".exe");
        ShaderCacheSlot slot;
        OpenShaderCacheForDevice(slot, adapter_);
        EXPECT_TRUE(std::filesystem::exists(
            Folder() /
            ShaderCache::BuildShaderCacheFileTag(name, ShaderCache::ApiClient::D3D12, ShaderCache::Device)));
    }
}

TEST_F(DeviceCacheThreadsTest, NoCacheForServicesOrWithoutAFolder) {
    const auto expectNone = [this] {
        ShaderCacheSlot slot;
        OpenShaderCacheForDevice(slot, adapter_);
        Buffer found;
        EXPECT_FALSE(IsShaderCacheAvailable(slot));
        EXPECT_FALSE(FindInShaderCache(slot, KeyOf(1), found));
        EXPECT_FALSE(StoreInShaderCache(slot, KeyOf(1), BytesOf("program")).get());
        EXPECT_FALSE(std::filesystem::exists(machine_.DriveC() / "me/LocalLow"));
    };
    for (const auto account : {platform::Account::LocalSystem, platform::Account::Unknown}) {
        platform::control::SetAccount(account);
        expectNone();
    }
    platform::control::SetAccount(platform::Account::Ordinary);
    platform::control::SetLocalAppDataFolder(std::nullopt);
    expectNone();
}

}  // namespace
}  // namespace BRIVO

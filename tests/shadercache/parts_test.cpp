#include <gmock/gmock.h>
#include <utime.h>

#include <sstream>

#include "platform/control.h"
#include "shadercache/folder.h"
#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

TEST(BufferTest, StorageIsReleasedToItsOwner) {
    int released = 0;
    u8 storage[4] = {1, 2, 3, 4};
    {
        Buffer adopted(storage, 4, [&](void* data) { released += data == storage; });
        Buffer copy = adopted;  // on the heap, and released to it
        EXPECT_EQ(copy, adopted);
        copy.Resize(6);
        EXPECT_EQ(copy, BytesOf({"\1\2\3\4\0\0", 6}));
        copy = std::move(adopted);
        EXPECT_EQ(copy.Data(), storage);
        EXPECT_EQ(released, 0);
    }
    EXPECT_EQ(released, 1);
    Buffer given = BytesOf("x");
    Buffer taken(given.Release(), 1);
    EXPECT_EQ(given.Size(), 0u);
    EXPECT_EQ(taken, BytesOf("x"));
}

TEST(BufferTest, ShrinksInPlaceAndAllocatesWhatItIsNotGiven) {
    int released = 0;
    const auto release = [&](void*) { ++released; };
    u8 storage[4] = {1, 2, 3, 4};
    Buffer buffer(storage, 4, release);
    buffer.Resize(3);
    EXPECT_EQ(buffer.Data(), storage);
    EXPECT_EQ(buffer.Size(), 3u);
    EXPECT_THAT(storage, testing::ElementsAre(1, 2, 3, 0));

    buffer.Reset(nullptr, 2, release);
    EXPECT_EQ(released, 1);
    EXPECT_NE(buffer.Data(), nullptr);
    EXPECT_EQ(buffer.Size(), 2u);
    buffer = {};
    EXPECT_EQ(released, 1) << "storage that the buffer allocated itself is released to the heap";
}

class PlacesTest : public testing::Test {
  protected:
    // Makes a file in the cache folder that takes no room on the disk.
    void MakeFile(const std::string& name, u64 megabytes, time_t accessed) {
        const std::string path = machine_.DriveC() / "cache" / name;
        std::ofstream(path).close();
        std::filesystem::resize_file(path, megabytes << 20);
        const utimbuf times{accessed, accessed};
        utime(path.c_str(), &times);
    }
    std::vector<std::string> Files() const {
        std::vector<std::string> names;
        for (const auto& each : std::filesystem::directory_iterator(machine_.DriveC() / "cache")) {
            names.push_back(each.path().filename());
        }
        return names;
    }

    sim::Machine machine_;
};

TEST_F(PlacesTest, TheUsersFolderLiesBesideTheLocalData) {
    EXPECT_EQ(GetShaderCacheRootPath(), std::nullopt);
    platform::control::SetLocalAppDataFolder("C:\\Users\\me\\AppData\\Local\\");
    EXPECT_EQ(GetShaderCacheRootPath(), std::nullopt) << "it does not exist";
    std::filesystem::create_directories(machine_.DriveC() / "Users/me/AppData/Local");
    EXPECT_EQ(GetShaderCacheRootPath(), "C:\\Users\\me\\AppData\\LocalLow\\Orvex\\ShaderCache");
    platform::control::SetLocalAppDataFolder("C:\\");
    EXPECT_EQ(GetShaderCacheRootPath(), "C:\\LocalLow\\Orvex\\ShaderCache");
}

TEST_F(PlacesTest, TheEnvironmentNamesTheLocalDataOnAnyDrive) {
    const std::string local = machine_.DriveC() / "Local";
    std::filesystem::create_directories(local);
    std::string onRoot = "Z:" + local;
    std::ranges::replace(onRoot, '/', '\\');
    for (const std::string& value : {std::string("C:\\Local"), onRoot, local}) {
        SCOPED_TRACE(value);
        setenv("LocalAppData", value.c_str(), 1);
        ShaderCacheFileBacked cache(Device, ApiClient::D3D12, {});
        EXPECT_TRUE(cache.Initialize("game", std::nullopt) && cache.IsAvailable());
        EXPECT_EQ(std::filesystem::remove_all(machine_.DriveC() / "LocalLow"), 4u)
            << "three folders and the file";
    }
    unsetenv("LocalAppData");
}

TEST_F(PlacesTest, FileNamesHashAllThatDistinguishesCaches) {
    const std::u16string text =
        u"DeviceId=1234_DeviceRevisionId=000A_DevicePciAddr=0.2.0_AppName=game_ApiClient=";
    u32 client = 0;
    for (const char16_t* clientName : {u"D3D11_PROFILER", u"D3D11", u"VULKAN", u"D3D12", u"OPENGL", u""}) {
        EXPECT_EQ(BuildShaderCacheFileTag("game", ApiClient{client}, Device),
                  Hash256::Compute(text + clientName).ToString())
            << client;
        ++client;
    }
    const std::string name = BuildShaderCacheFileTag("game", ApiClient::D3D12, Device);
    EXPECT_EQ(name.size(), 64u);
    EXPECT_NE(name, BuildShaderCacheFileTag("Game", ApiClient::D3D12, Device));
    EXPECT_NE(name, BuildShaderCacheFileTag("game", ApiClient::D3D12, {0x1234, 0x0A, {0, 2, 1}}));
}

TEST_F(PlacesTest, FoldersAreMadeFromTheDriveDown) {
    EXPECT_TRUE(CreateDirectoryTree("C:\\a\\b c\\d"));
    EXPECT_TRUE(CreateDirectoryTree("C:\\a\\b c\\"));
    EXPECT_TRUE(std::filesystem::is_directory(machine_.DriveC() / "a/b c/d"));
    EXPECT_FALSE(CreateDirectoryTree("\\\\server\\share"));
    EXPECT_FALSE(CreateDirectoryTree("D:\\a"));
    std::ofstream(machine_.DriveC() / "file").close();
    EXPECT_FALSE(CreateDirectoryTree("C:\\file\\a"));
}

TEST_F(PlacesTest, AFolderAboveItsBudgetLosesWhatWasNotReadForLongest) {
    ASSERT_TRUE(CreateDirectoryTree("C:\\cache\\folder"));
    const auto clean = [this](std::vector<std::string> left) {
        EXPECT_TRUE(RemoveStaleCacheFiles("C:\\cache", "own"));
        left.insert(left.end(), {"folder", "own", ".hidden"});
        EXPECT_THAT(Files(), testing::UnorderedElementsAreArray(left));
    };
    MakeFile("own", 5000, 1);
    MakeFile(".hidden", 5000, 1);
    MakeFile("a", 300, 100);
    MakeFile("b", 468, 200);
    clean({"a", "b"});  // exactly the budget
    MakeFile("c", 1, 300);
    clean({"b", "c"});
    MakeFile("d", 300, 200);
    clean({"b", "c"});           // of equally old files, the last by name is removed
    MakeFile("e", 4 << 10, 50);  // a size beyond 32 bits
    clean({"b", "c"});

    const platform::File open("C:\\cache\\b");
    MakeFile("f", 300, 400);
    clean({"b", "f"});  // open files stay
    const platform::File openToo("C:\\cache\\f");
    MakeFile("f", 301, 400);
    EXPECT_FALSE(RemoveStaleCacheFiles("C:\\cache", "own"));
}

TEST_F(PlacesTest, StatisticsAreWrittenOnlyWhenAskedFor) {
    std::filesystem::create_directories(machine_.DriveC() / "Orvex/vrdx");
    const std::filesystem::path folder = machine_.DriveC() / "Orvex/vrdx/ShaderCacheStats";
    const auto use = [](const ShaderCacheConfig& config) {
        ShaderCacheFileBacked cache(Device, ApiClient::D3D12, config);
        cache.Initialize("game", "C:\\cache");
        Buffer found;
        EXPECT_FALSE(cache.Find(KeyOf(1), found));
        EXPECT_TRUE(cache.Store(KeyOf(1), DataOf(1, 1000)).get());
        EXPECT_FALSE(cache.Store(KeyOf(1), DataOf(1, 1000)).get());
        EXPECT_TRUE(cache.Find(KeyOf(1), found));
    };
    use({});
    EXPECT_FALSE(std::filesystem::exists(folder));
    std::filesystem::remove_all(machine_.DriveC() / "cache");
    use({.StatisticsEnabled = true});

    std::map<std::string, std::string> values;
    std::ifstream file(std::filesystem::directory_iterator(folder)->path());
    for (std::string name, value; std::getline(file, name, ',') && std::getline(file, value);)
        values[name] = value;
    EXPECT_EQ(values.size(), 26u);
    EXPECT_EQ(values["FindImplRequestCount"], "2");
    EXPECT_EQ(values["NumSCacheHits"], "1");
    EXPECT_EQ(values["StoreImplSuccessfullStoreCount"], "1");
    EXPECT_EQ(values["StoreImplUnsuccessfullStoreCount"], "1");
    EXPECT_EQ(values["TotalCacheSize_uncompressed"], "1000");
    EXPECT_EQ(values["NumShaderBlobsInCache"], "1");
}

TEST_F(PlacesTest, AChunkOfTheStatisticsClosesWhenAnEntryDoesNotFit) {
    ShaderCacheStatistics statistics(true);
    const std::string empty = statistics.Report();
    EXPECT_EQ(std::ranges::count(empty, '\n'), 26);
    EXPECT_THAT(
        empty, testing::HasSubstr("\nFindImplTotalProcessing_ms,0.000000\nFindImplMinProcessingTime_us,0\n"));
    EXPECT_THAT(empty, testing::EndsWith("\nInternalFragmentationBucketSizes,\nInternalFragmentation,\n"));

    for (const u64 key : {1, 2}) statistics.RecordEntry(KeyOf(key), 0x200000, 0x90000, 100);
    statistics.RecordEviction(KeyOf(2));
    const std::string report = statistics.Report();
    for (const char* line :
         {"AllocatorCacheSize_compressed,1638400\n", "AllocatorDeadspace_compressed,458752\n",
          "AllocatorEntryDistribution,1,1,0,", "AllocatorEvictionDistribution,0,1,0,",
          "InternalFragmentationBucketSizes,589824,\nInternalFragmentation,200,\n"}) {
        EXPECT_THAT(report, testing::HasSubstr(line));
    }
}

}  // namespace
}  // namespace ShaderCache

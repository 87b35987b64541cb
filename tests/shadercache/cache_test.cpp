#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <unistd.h>

#include "shadercache/errors.h"
#include "sim/allocations.h"
#include "tests/failures.h"
#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

TEST_F(CacheTest, EntriesOfOneCacheAreFoundByOthers) {
    const auto first = Open(), second = Open();
    EXPECT_EQ(std::filesystem::file_size(FileOnHost()), EmptyFileSize);
    EXPECT_TRUE(first->Store(KeyOf(1), BytesOf("abcd")).get());
    EXPECT_EQ(std::filesystem::file_size(FileOnHost()), 132u);
    EXPECT_TRUE(Has(*first, KeyOf(1), BytesOf("abcd")));
    EXPECT_FALSE(Has(*second, KeyOf(1), BytesOf("abcd"))) << "lookups never touch the file";

    EXPECT_TRUE(second->Store(KeyOf(2), DataOf(2, 5000)).get());
    EXPECT_TRUE(Has(*second, KeyOf(1), BytesOf("abcd"))) << "a store first reads what others wrote";
    EXPECT_FALSE(second->Store(KeyOf(1), BytesOf("other")).get());
    EXPECT_FALSE(second->Store(KeyOf(3), Buffer()).get());

    const auto third = Open();
    EXPECT_TRUE(Has(*third, KeyOf(1), BytesOf("abcd")));
    EXPECT_TRUE(Has(*third, KeyOf(2), DataOf(2, 5000)));
}

// Alters every byte of a file with three entries, and cuts the file at every length. Whatever the damage, a
// key gives its own data or nothing, and the cache keeps what is stored afterwards.
TEST_F(CacheTest, RecoversFromAnyDamage) {
    for (const u64 key : {1, 2, 3}) Open()->Store(KeyOf(key), DataOf(key, 20 * key));
    const std::vector<u8> sound = ReadFile();
    const auto check = [&](const std::vector<u8>& damaged) {
        WriteFile(damaged);
        const auto cache = Open();
        for (const u64 key : {1, 2, 3}) {
            Buffer found;
            ASSERT_TRUE(!cache->Find(KeyOf(key), found) || found == DataOf(key, 20 * key));
        }
        ASSERT_TRUE(cache->Store(KeyOf(4), DataOf(4, 30)).get());
        ASSERT_TRUE(Has(*Open(), KeyOf(4), DataOf(4, 30)));
    };
    for (std::size_t at = 0; at < sound.size(); ++at) {
        SCOPED_TRACE("altered at " + std::to_string(at));
        for (const u8 change : {0x01, 0xFF}) {
            std::vector<u8> damaged = sound;
            damaged[at] ^= change;
            ASSERT_NO_FATAL_FAILURE(check(damaged));
        }
    }
    for (std::size_t size = 0; size < sound.size(); ++size) {
        SCOPED_TRACE("cut at " + std::to_string(size));
        ASSERT_NO_FATAL_FAILURE(check({sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(size)}));
    }
}

TEST_F(CacheTest, AWrongChecksumLosesOnlyThatEntryAndLaterOnes) {
    for (const u64 key : {1, 2, 3}) Open()->Store(KeyOf(key), DataOf(key, 8));
    std::vector<u8> file = ReadFile();
    const std::size_t entrySize = (file.size() - EmptyFileSize) / 3;
    ++file[EmptyFileSize + entrySize + offsetof(ShaderHeader, checksum)];
    WriteFile(file);
    const auto cache = Open();
    EXPECT_TRUE(Has(*cache, KeyOf(1), DataOf(1, 8)));
    EXPECT_FALSE(Has(*cache, KeyOf(3), DataOf(3, 8)));
    EXPECT_EQ(ReadFile(), file) << "loading leaves the file alone";
    EXPECT_TRUE(cache->Store(KeyOf(3), DataOf(3, 8)).get());
    EXPECT_EQ(ReadFile().size(), EmptyFileSize + 2 * entrySize);
    EXPECT_TRUE(Has(*Open(), KeyOf(3), DataOf(3, 8)));
}

TEST_F(CacheTest, AProcessKilledWhileItAppendsLosesOnlyItsEntry) {
    Open()->Store(KeyOf(1), DataOf(1, 100));
    const std::size_t end = ReadFile().size();
    Open()->Store(KeyOf(2), DataOf(2, 1000));
    const std::vector<u8> whole = ReadFile();
    for (const std::size_t size : {end + 1, end + sizeof(ShaderHeader), whole.size() - 1}) {
        SCOPED_TRACE(size);
        WriteFile({whole.data(), whole.data() + size});
        const auto cache = Open();
        EXPECT_TRUE(Has(*cache, KeyOf(1), DataOf(1, 100)));
        EXPECT_TRUE(cache->Store(KeyOf(3), DataOf(3, 10)).get());
        const std::vector<u8> file = ReadFile();
        const FileContents contents = ReadEntries(file);
        EXPECT_EQ(contents.entries.size(), 2u);
        EXPECT_EQ(contents.end, file.size()) << "the append removes the incomplete entry";
    }
}

TEST_F(CacheTest, TheFileNeverOutgrowsItsLimit) {
    Deflater deflater;
    const u64 entrySize = EncodedEntry(KeyOf(0), DataOf(0, 1000).Bytes(), &deflater).Bytes().size();
    for (const u64 spare : {entrySize - 1, entrySize}) {
        std::filesystem::remove_all(FolderOnHost());
        const ShaderCacheConfig config{.MaxCacheFileSize = EmptyFileSize + 2 * entrySize + spare};
        const auto cache = Open(config);
        for (const u64 key : {0, 1, 2}) {
            EXPECT_TRUE(cache->IsAvailable());
            EXPECT_TRUE(cache->Store(KeyOf(key), DataOf(key, 1000)).get());
        }
        const bool lastFits = spare == entrySize;
        EXPECT_EQ(cache->IsAvailable(), lastFits);
        EXPECT_TRUE(Has(*cache, KeyOf(2), DataOf(2, 1000))) << "it is at least in memory";
        EXPECT_EQ(Has(*Open(config), KeyOf(2), DataOf(2, 1000)), lastFits);
        cache->Store(KeyOf(3), DataOf(3, 1000));
        EXPECT_FALSE(cache->IsAvailable());
        EXPECT_FALSE(cache->Store(KeyOf(4), DataOf(4, 1000)).get());
        EXPECT_LE(std::filesystem::file_size(FileOnHost()), config.MaxCacheFileSize);
    }
}

TEST_F(CacheTest, AFileAboveTheLimitIsLeftAlone) {
    Open()->Store(KeyOf(1), DataOf(1, 1000));
    const std::vector<u8> file = ReadFile();
    const auto cache = Open({.MaxCacheFileSize = file.size() - 1});
    EXPECT_FALSE(Has(*cache, KeyOf(1), DataOf(1, 1000)));
    cache->Store(KeyOf(2), DataOf(2, 10));
    EXPECT_EQ(ReadFile(), file);
    EXPECT_FALSE(cache->IsAvailable());
}

TEST_F(CacheTest, WaitsASecondForTheFile) {
    const auto cache = Open();
    platform::File other(PathOfFile());
    ASSERT_TRUE(other.TryLock(0, ~u64{0}, platform::LockMode::Exclusive));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(cache->Store(KeyOf(1), DataOf(1, 10)).get());
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(990));
    const auto late = Open();
    other.Unlock(0, ~u64{0});
    EXPECT_TRUE(cache->Store(KeyOf(1), DataOf(1, 10)).get());
    EXPECT_TRUE(late->Store(KeyOf(2), DataOf(2, 10)).get());
    EXPECT_TRUE(Has(*late, KeyOf(1), DataOf(1, 10))) << "a cache that could not load at first does so later";
}

TEST_F(CacheTest, StaysUnavailableWithoutItsFile) {
    Open();
    const int holder = open(FileOnHost().c_str(), O_RDWR);
    ASSERT_EQ(flock(holder, LOCK_EX), 0) << "a process that does not share the file";
    const auto refused = Open({.EvictionPolicyKind = EvictionPolicyKind::LRUBucketed});
    EXPECT_THROW(CacheFile{PathOfFile()}, CacheFileSharedOpeningFailedException);
    close(holder);
    EXPECT_FALSE(refused->IsAvailable());
    refused->QueueForUpdate(KeyOf(1));
    refused->MarkForUpdate();
    EXPECT_FALSE(refused->Store(KeyOf(1), DataOf(1, 10)).get());
    EXPECT_EQ(std::filesystem::file_size(FileOnHost()), EmptyFileSize);

    std::filesystem::remove(FileOnHost());
    std::filesystem::create_directory(FileOnHost());
    EXPECT_FALSE(Open()->IsAvailable());
}

TEST_F(CacheTest, AFileIsOpenedInItsModeOrReportsWhyNot) {
    Open()->Store(KeyOf(1), DataOf(1, 100));
    const std::vector<u8> before = ReadFile();
    CacheFile file(PathOfFile(), CacheFileOpenMode::ReadOnly);
    std::vector<u8> read(100);
    EXPECT_EQ(file.Read(before.size() - 30, read), 30u);
    EXPECT_THROW(file.Write(0, read), CacheFileWriteFailedException);
    EXPECT_THROW(file.SetEndOfFile(0), CacheFileException);
    EXPECT_EQ(ReadFile(), before);

    EXPECT_THAT([] { CacheFile("C:\\nowhere\\file").GetSize(); },
                testing::ThrowsMessage<CacheFileOpeningFailedException>(
                    testing::StrEq("Error opening file: C:\\nowhere\\file, error code: 3")));
}

TEST_F(CacheTest, AShortageOfMemoryLosesNoEntryOfTheFile) {
    for (const u64 key : {1, 2}) Open()->Store(KeyOf(key), DataOf(key, 100));
    const std::vector<u8> sound = ReadFile();
    const sim::FailureKind kind = sim::FailingAllocations();
    sim::FailEachInTurn(kind, [&](u64 n) {
        WriteFile(sound);
        bool hasFailed = false;
        {
            ShaderCacheFileBacked cache(Device, ApiClient::D3D12, {});
            const std::optional<std::string> folder = "C:\\cache";
            Buffer data = DataOf(3, 100);
            kind.begin(n);
            FalseWhenItThrows([&] {
                const sim::InsideDriver inside;
                return cache.Initialize("game", folder) && cache.Store(KeyOf(3), std::move(data)).get();
            });
            hasFailed = kind.end();
        }
        const auto later = Open();
        for (const u64 key : {1, 2}) EXPECT_TRUE(Has(*later, KeyOf(key), DataOf(key, 100)));
        return hasFailed;
    });
    EXPECT_TRUE(Has(*Open(), KeyOf(3), DataOf(3, 100)));
}

TEST_F(CacheTest, PathsHaveALimitInCodeUnits) {
    for (const bool fits : {true, false}) {
        // The path of the cache file has 260 or 261 units. The umlaut is two bytes of text, but one unit.
        const std::string folder = "C:\\" + std::string(86, 'a') + "\\" + std::string(86, 'b') + "\\ü" +
                                   std::string(fits ? 17 : 18, 'c');
        ShaderCacheFileBacked cache(Device, ApiClient::D3D12, {});
        EXPECT_EQ(cache.Initialize("game", folder), fits);
        EXPECT_EQ(cache.IsAvailable(), fits);
    }
}

TEST_F(CacheTest, UpdatedEntriesKeepTheirPlaceWhileTheyFit) {
    const ShaderCacheConfig config{.StoreMode = StoreMode::Updated};
    const auto cache = Open(config);
    EXPECT_TRUE(cache->Store(KeyOf(1), DataOf(1, 100)).get());
    EXPECT_TRUE(cache->Store(KeyOf(2), DataOf(2, 100)).get());
    const u64 size = std::filesystem::file_size(FileOnHost());

    EXPECT_FALSE(cache->Store(KeyOf(1), DataOf(7, 100)).get())
        << "the key is known, but its data is replaced";
    EXPECT_FALSE(cache->Store(KeyOf(1), DataOf(8, 99)).get()) << "data of another size is not stored";
    EXPECT_TRUE(Has(*Open(), KeyOf(1), DataOf(7, 100)));
    EXPECT_TRUE(cache->Update(KeyOf(1), DataOf(9, 60)).get());
    EXPECT_EQ(std::filesystem::file_size(FileOnHost()), size);
    EXPECT_TRUE(cache->Update(KeyOf(1), DataOf(1, 200)).get());
    EXPECT_GT(std::filesystem::file_size(FileOnHost()), size);
    EXPECT_TRUE(ReadEntries(ReadFile()).entries.at(0).IsDead())
        << "its old place, which has become too small";
    EXPECT_FALSE(cache->Update(KeyOf(3), DataOf(3, 10)).get());

    for (const auto& each : {cache, Open()}) {
        EXPECT_TRUE(Has(*each, KeyOf(1), DataOf(1, 200)));
        EXPECT_TRUE(Has(*each, KeyOf(2), DataOf(2, 100)));
    }
}

TEST_F(CacheTest, ToolsWalkTheFileOfAnyDevice) {
    for (const u64 key : {1, 2}) Open()->Store(KeyOf(key), DataOf(key, 100));
    const std::vector<u8> sound = ReadFile();
    const auto walk = [&](const std::vector<u8>& file, u64 maxBytes = 1 << 20) -> std::string {
        WriteFile(file);
        ShaderCacheFileBacked cache({}, ApiClient::D3D12, {.MaxCacheFileSize = maxBytes});
        try {
            EXPECT_TRUE(cache.LoadFromFile(PathOfFile()));
        } catch (const ShaderCacheFileBackedException& error) {
            return error.what();
        }
        std::string found;  // the numbers of the entries, from two rounds
        Key key;
        Buffer data;
        for (int round = 0; round < 2; ++round) {
            while (cache.GetNextEntry(key, data)) {
                const u64 number = key == KeyOf(1) ? 1 : 2;
                found += data == DataOf(number, 100) ? std::to_string(number) : "?";
            }
        }
        std::ranges::sort(found);
        EXPECT_EQ(ReadFile(), file);
        return found;
    };
    std::vector<u8> altered = sound;
    ++altered[EmptyFileSize + offsetof(ShaderHeader, checksum)];
    EXPECT_EQ(walk(sound), "1122");
    EXPECT_EQ(walk({sound.begin(), sound.end() - 1}), "11");
    EXPECT_EQ(walk(altered), "Failed deserializing.");
    EXPECT_EQ(walk({}), "Failed deserializing.");
    EXPECT_EQ(walk(sound, sound.size() - 1), "Size of the file exceeds maximum size of cache file.");
}

TEST_F(CacheTest, InMemoryEntriesNeverReachTheFile) {
    const auto cache = Open({.StoreMode = StoreMode::InMemory});
    EXPECT_TRUE(cache->Store(KeyOf(1), DataOf(1, 100)).get());
    EXPECT_TRUE(Has(*cache, KeyOf(1), DataOf(1, 100)));
    EXPECT_EQ(std::filesystem::file_size(FileOnHost()), EmptyFileSize);
}

TEST_F(CacheTest, StoresRunOneAfterTheOtherOnTheCachesThread) {
    std::vector<std::future<bool>> results;
    auto cache = Open({.ExecutionMode = ExecutionMode::Queued});
    for (u64 key = 0; key < 100; ++key)
        results.push_back(cache->Store(KeyOf(key % 50), DataOf(key % 50, 100)));
    cache.reset();  // runs what is queued
    for (u64 key = 0; key < 100; ++key) EXPECT_EQ(results[key].get(), key < 50);
    EXPECT_TRUE(Has(*Open(), KeyOf(49), DataOf(49, 100)));
}

}  // namespace
}  // namespace ShaderCache

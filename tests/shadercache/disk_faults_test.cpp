#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <csignal>

#include "tests/shadercache/fixture.h"

namespace {

std::atomic<off_t> earlyEnd = 0;  // where reads find the end of a file; 0: where it really is
std::atomic<u32> reads = 0;

}  // namespace

// Replaces the system's function. Counts the calls, and can make a file end earlier than its size says.
extern "C" [[gnu::visibility("default")]] ssize_t pread(int file, void* data, size_t size, off_t offset) {
    ++reads;
    if (const off_t end = earlyEnd; end != 0) size = std::min<size_t>(size, std::max<off_t>(end - offset, 0));
    return syscall(SYS_pread64, file, data, size, offset);
}

namespace ShaderCache {
namespace {

TEST_F(CacheTest, AFileThatIsReadIncompletelyIsNotChangedButReadAgain) {
    ASSERT_TRUE(Open()->Store(KeyOf(1), DataOf(1, 500)).get());
    const std::vector<u8> before = ReadFile();

    earlyEnd = static_cast<off_t>(before.size()) - 100;
    const auto cache = Open();
    earlyEnd = 0;
    EXPECT_FALSE(Has(*cache, KeyOf(1), DataOf(1, 500)));
    EXPECT_EQ(ReadFile(), before);

    EXPECT_TRUE(cache->Store(KeyOf(2), DataOf(2, 500)).get());
    const auto next = Open();
    for (const u64 number : {1, 2}) EXPECT_TRUE(Has(*next, KeyOf(number), DataOf(number, 500))) << number;
}

// While it exists, writes end at an offset as on a full disk: first incomplete, then with an error.
class FullDisk {
  public:
    explicit FullDisk(u64 end) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit full{end, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        signal(SIGXFSZ, handler_);
    }

  private:
    const sighandler_t handler_ = signal(SIGXFSZ, SIG_IGN);
    rlimit before_;
};

TEST_F(CacheTest, AFullDiskLosesNothingButTheNewEntry) {
    const auto cache = Open();
    cache->Store(KeyOf(1), DataOf(1, 1000));
    const std::vector<u8> file = ReadFile();
    const auto storeOnFullDisk = [&] {
        const FullDisk disk(file.size() + 100);
        return cache->Store(KeyOf(2), DataOf(2, 1000)).get();
    };
    EXPECT_FALSE(storeOnFullDisk());
    reads = 0;
    EXPECT_FALSE(storeOnFullDisk());
    EXPECT_EQ(reads, 0u) << "the file has not changed, so it is not loaded again";
    EXPECT_EQ(ReadFile(), file);
    EXPECT_FALSE(Has(*cache, KeyOf(2), DataOf(2, 1000)));
    EXPECT_TRUE(cache->Store(KeyOf(2), DataOf(2, 1000)).get());
    for (const u64 key : {1, 2}) EXPECT_TRUE(Has(*Open(), KeyOf(key), DataOf(key, 1000)));
}

TEST_F(CacheTest, AFailedUpdateOnAFullDiskRemovesTheEntry) {
    const auto cache = Open();
    cache->Store(KeyOf(1), DataOf(1, 100));
    const auto updateOnFullDisk = [&] {
        const FullDisk disk(ReadFile().size() + 100);
        return cache->Update(KeyOf(1), DataOf(2, 9000)).get();
    };
    EXPECT_FALSE(updateOnFullDisk());
    EXPECT_FALSE(Has(*cache, KeyOf(1), DataOf(1, 100)));
    EXPECT_TRUE(cache->Store(KeyOf(1), DataOf(2, 9000)).get());
    EXPECT_TRUE(Has(*Open(), KeyOf(1), DataOf(2, 9000)));
}

TEST_F(CacheTest, AHalfOverwrittenEntryHidesNoLaterOnes) {
    const auto cache = Open({.StoreMode = StoreMode::Updated});
    cache->Store(KeyOf(1), DataOf(1, 1000));
    const auto updateOnFullDisk = [&] {
        const FullDisk disk(EmptyFileSize + 500);
        return cache->Update(KeyOf(1), DataOf(7, 1000)).get();
    };
    EXPECT_FALSE(updateOnFullDisk());
    EXPECT_TRUE(cache->Store(KeyOf(2), DataOf(2, 1000)).get());
    EXPECT_TRUE(Has(*Open(), KeyOf(2), DataOf(2, 1000)));
}

}  // namespace
}  // namespace ShaderCache

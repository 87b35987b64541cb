#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

#include "tests/shadercache/fixture.h"

namespace {

std::atomic<off_t> earlyEnd = 0;  // 0: files end where they do

}  // namespace

// Stands in front of the system's: a file then ends before the size that it had a moment ago.
extern "C" [[gnu::visibility("default")]] ssize_t pread(int file, void* data, size_t size, off_t offset) {
    if (const off_t end = earlyEnd; end != 0) size = std::min<size_t>(size, std::max<off_t>(end - offset, 0));
    return syscall(SYS_pread64, file, data, size, offset);
}

namespace ShaderCache {
namespace {

TEST_F(CacheTest, AFileThatIsReadShortIsLeftAsItIsAndReadAgain) {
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

}  // namespace
}  // namespace ShaderCache

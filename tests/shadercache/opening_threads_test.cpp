#include <pthread.h>

#include <ctime>
#include <thread>

#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

using OpeningThreadsTest = CacheTest;

// Measures in processor time of the opening thread, which does not depend on how busy the machine is.
TEST_F(OpeningThreadsTest, OthersCanLockTheFileWhileItIsInflated) {
    constexpr u64 Count = 16, WholeFile = ~u64{0};
    const Buffer data = BytesOf(std::string(1 << 20, 'x'));  // little to read, much to inflate
    const auto writer = Open();
    for (u64 key = 0; key < Count; ++key) writer->Store(KeyOf(key), data);

    clockid_t clock;
    ASSERT_EQ(pthread_getcpuclockid(pthread_self(), &clock), 0);
    const auto now = [clock] {
        timespec time;
        clock_gettime(clock, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    };
    std::chrono::nanoseconds locked{0};
    std::jthread watcher([&](std::stop_token stop) {
        platform::File file(PathOfFile());
        std::optional<std::chrono::nanoseconds> firstRefusal;
        for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(200))) {
            const auto asked = now();
            if (file.TryLock(0, WholeFile, platform::LockMode::Exclusive)) {
                file.Unlock(0, WholeFile);
            } else if (firstRefusal) {
                locked = asked - *firstRefusal;
            } else {
                firstRefusal = now();
            }
        }
    });
    const auto start = now();
    const auto cache = Open();
    const auto opening = now() - start;
    watcher.request_stop();
    watcher.join();
    EXPECT_TRUE(Has(*cache, KeyOf(Count - 1), data));
    EXPECT_LT(locked.count(), opening.count() / 4);
}

}  // namespace
}  // namespace ShaderCache

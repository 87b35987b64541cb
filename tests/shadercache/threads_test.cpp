#include <gmock/gmock.h>

#include <thread>

#include "shadercache/command_queue.h"
#include "shadercache/errors.h"
#include "shadercache/file_lock.h"
#include "sim/allocations.h"
#include "tests/shadercache/fixture.h"

// Tests with several threads, which also run with the thread sanitizer.

namespace ShaderCache {
namespace {

using std::chrono::milliseconds;
using Utils::FileLockMode;

class FileLockThreadsTest : public testing::Test {
  protected:
    sim::Machine machine_;
    platform::File file_{"C:\\shared"}, other_{"C:\\shared"};
    Utils::FileLock lock_{file_}, otherLock_{other_};
};

TEST_F(FileLockThreadsTest, TheHolderOfTheFileKeepsOthersWaiting) {
    for (Utils::FileLock* waiting : {&lock_, &otherLock_}) {  // through the same open file, and another one
        Utils::FileLockGuard second(*waiting);
        std::future<bool> granted;
        {
            Utils::FileLockGuard first(lock_);
            ASSERT_TRUE(first.LockWholeFile(milliseconds(0), FileLockMode::Exclusive));
            EXPECT_FALSE(second.LockWholeFile(milliseconds(20), FileLockMode::Exclusive));
            EXPECT_FALSE(second.Lock(1000, 1, milliseconds(0), FileLockMode::Shared));
            granted = second.LockAsync(milliseconds(10000), FileLockMode::Exclusive);
            std::this_thread::sleep_for(milliseconds(10));
        }
        EXPECT_TRUE(granted.get());
    }
    EXPECT_TRUE(other_.TryLock(0, 1, FileLockMode::Exclusive)) << "nothing is left locked";
}

TEST_F(FileLockThreadsTest, AGuardHoldsTheWholeFileOrParts) {
    Utils::FileLockGuard guard(lock_), other(otherLock_);
    EXPECT_FALSE(guard.UnlockWholeFile());
    EXPECT_TRUE(guard.LockWholeFile(milliseconds(0), FileLockMode::Exclusive));
    EXPECT_FALSE(guard.LockWholeFile(milliseconds(10000), FileLockMode::Exclusive)) << "at once";
    EXPECT_TRUE(guard.UnlockWholeFile());

    EXPECT_TRUE(guard.Lock(0, 10, milliseconds(0), FileLockMode::Exclusive));
    EXPECT_TRUE(guard.Lock(10, 10, milliseconds(0), FileLockMode::Shared));
    EXPECT_FALSE(guard.LockWholeFile(milliseconds(10000), FileLockMode::Exclusive)) << "at once";
    EXPECT_FALSE(guard.UnlockWholeFile());
    EXPECT_FALSE(other.Lock(9, 1, milliseconds(0), FileLockMode::Shared));
    EXPECT_TRUE(other.Lock(10, 1, milliseconds(0), FileLockMode::Shared));
    EXPECT_TRUE(other.Lock(20, 1, milliseconds(0), FileLockMode::Exclusive));
}

TEST_F(FileLockThreadsTest, AGuardThatRunsOutOfMemoryLeavesNothingLocked) {
    for (const u32 failing : {1, 2}) {
        Utils::FileLock lock(file_);
        Utils::FileLockGuard guard(lock);
        sim::FailAllocation(failing);
        EXPECT_FALSE(FalseWhenItThrows([&] {
            const sim::InsideDriver inside;
            return guard.Lock(0, 10, milliseconds(0), FileLockMode::Exclusive);
        }));
        sim::FailAllocation(0);
        EXPECT_TRUE(Utils::FileLockGuard(otherLock_).LockWholeFile(milliseconds(0), FileLockMode::Exclusive));
    }
}

TEST(CommandQueueThreadsTest, RunsInOrderAndDropsCommandsWhenFull) {
    CommandQueue queue({});
    std::promise<void> start;
    std::vector<std::future<bool>> results;
    std::vector<int> order;
    results.push_back(queue.EnqueueCommand([&] {
        start.get_future().wait();
        return true;
    }));
    for (int i = 1; i <= 1001; ++i) {
        results.push_back(queue.EnqueueCommand([&order, i]() -> bool {
            order.push_back(i);
            if (i == 1) throw std::runtime_error("");
            return i % 2 == 0;
        }));
    }
    start.set_value();
    queue.WaitUntilDrained();
    EXPECT_EQ(order.size(), 1000u);
    EXPECT_TRUE(std::ranges::is_sorted(order));
    EXPECT_TRUE(results[0].get());
    EXPECT_FALSE(results[1].get()) << "it threw";
    EXPECT_TRUE(results[2].get());
    EXPECT_THROW(results[1001].get(), std::future_error);
}

TEST(CommandQueueThreadsTest, ItsThreadIsStartedAgainAfterAPause) {
    CommandQueue queue({.withoutWork = milliseconds(1)});
    std::vector<std::thread::id> threads;
    for (int i = 0; i < 3; ++i) {
        queue
            .EnqueueCommand([&] {
                threads.push_back(std::this_thread::get_id());
                return true;
            })
            .get();
        std::this_thread::sleep_for(milliseconds(20));
    }
    EXPECT_EQ(threads.size(), 3u);
}

TEST(CommandQueueThreadsTest, TheDestructorWaitsForQuickCommandsOnly) {
    for (const bool isSlow : {false, true}) {
        std::atomic<int> count = 0;
        {
            CommandQueue queue({.atTheEnd = isSlow ? milliseconds(15) : milliseconds(10000)});
            for (int i = 0; i < 5; ++i) {
                queue.EnqueueCommand([&] {
                    std::this_thread::sleep_for(milliseconds(10));
                    return ++count != 0;
                });
            }
        }
        if (isSlow) {
            EXPECT_LE(count, 3);
        } else {
            EXPECT_EQ(count, 5);
        }
    }
}

class CacheThreadsTest : public CacheTest {};

TEST_F(CacheThreadsTest, OneCacheServesManyThreads) {
    for (const auto mode : {ExecutionMode::Immediate, ExecutionMode::Queued}) {
        std::filesystem::remove_all(FolderOnHost());
        const ShaderCacheConfig config{.ExecutionMode = mode,
                                       .MaxCacheFileSize = 60'000,
                                       .EvictionPolicyKind = EvictionPolicyKind::LRUBucketed};
        const auto cache = Open(config), other = Open(config);
        std::atomic<int> mismatches = 0;
        const auto work = [&](IShaderCache& used, u64 start) {
            for (u64 i = start; i < start + 150; ++i) {
                const u64 key = i % 70;
                Buffer found;
                if (used.Find(KeyOf(key), found)) {
                    mismatches += found != DataOf(key, 900);
                    used.QueueForUpdate(KeyOf(key));
                } else {
                    used.Store(KeyOf(key), DataOf(key, 900));
                }
                if (i % 50 == 0) used.MarkForEviction(KeyOf(key));
                if (i % 20 == 0) used.MarkForUpdate();
            }
        };
        std::vector<std::thread> threads;
        for (u64 i = 0; i < 4; ++i) threads.emplace_back(work, std::ref(i == 3 ? *other : *cache), i * 17);
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(mismatches, 0);
    }
    EXPECT_EQ(ReadEntries(ReadFile()).end, ReadFile().size());
}

}  // namespace
}  // namespace ShaderCache

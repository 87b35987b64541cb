#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>

#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Memory that the processes of one test share.
struct Common {
    std::atomic<bool> isOver;
    std::atomic<u64> hits;
};

class SharedCacheTest : public CacheTest {
  protected:
    static constexpr u64 KeyCount = 50;
    static constexpr u64 EnoughHits = 20;
    static constexpr milliseconds Timeout{20000};

    // How long each of the 12 runs lasts. CACHE_TEST_SECONDS sets the time of all together.
    static milliseconds TimeOfRun() {
        const char* seconds = std::getenv("CACHE_TEST_SECONDS");
        return seconds != nullptr ? milliseconds(std::atoi(seconds) * 1000 / 12) : milliseconds(200);
    }

    // Does anything that a cache can do, at random. Returns false if a key ever gives the data of another.
    bool Work(const ShaderCacheConfig& config, u32 seed, Common& common) {
        // Ends a process that is stuck.
        alarm(static_cast<unsigned>((TimeOfRun() + 2 * Timeout) / std::chrono::seconds(1)));
        std::mt19937 random(seed);
        auto cache = Open(config);
        while (!common.isOver) {
            const u64 key = random() % KeyCount;
            Buffer data = DataOf(key, 4 * (1 + random() % (key % 10 == 0 ? 30000 : 1000)));
            switch (random() % 16) {
                case 0:
                    cache.reset();
                    cache = Open(config);
                    break;
                case 1:
                    cache->MarkForEviction(KeyOf(key));
                    break;
                case 2:
                    cache->MarkForUpdate();
                    break;
                case 3:
                    cache->QueueForUpdate(KeyOf(key));
                    break;
                case 4:
                    cache->Update(KeyOf(key), std::move(data));
                    break;
                case 5:
                case 6:
                case 7:
                case 8:
                    cache->Store(KeyOf(key), std::move(data));
                    break;
                default:
                    Buffer found;
                    if (!cache->Find(KeyOf(key), found)) break;
                    if (found != DataOf(key, found.Size())) return false;
                    ++common.hits;
            }
        }
        return true;
    }

    pid_t Start(const ShaderCacheConfig& config, u32 seed, Common& common) {
        const pid_t process = fork();
        if (process == 0) _exit(Work(config, seed, common) ? 0 : 1);
        return process;
    }
};

int StatusOf(pid_t process) {
    int status = 0;
    waitpid(process, &status, 0);
    return status;
}

// After runs in which no process is killed, the file must also be undamaged.
TEST_F(SharedCacheTest, KeysGiveTheirOwnDataWhateverProcessesDoAndWheneverTheyDie) {
    void* shared = mmap(nullptr, sizeof(Common), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    std::mt19937 random(1);
    const auto run = [&](StoreMode mode, EvictionPolicyKind kind, bool withKills) {
        std::filesystem::remove_all(FolderOnHost());
        const ShaderCacheConfig config{
            .MaxCacheFileSize = 200'000, .EvictionPolicyKind = kind, .StoreMode = mode};
        auto& common = *new (shared) Common{};
        std::vector<pid_t> processes;
        for (int i = 0; i < 3; ++i) processes.push_back(Start(config, random(), common));
        const auto start = steady_clock::now();
        const auto lasts = [start](milliseconds time) { return steady_clock::now() < start + time; };
        while (lasts(TimeOfRun()) || (common.hits < EnoughHits && lasts(Timeout))) {
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 30000));
            if (!withKills) continue;
            pid_t& victim = processes[random() % processes.size()];
            kill(victim, SIGKILL);
            ASSERT_EQ(StatusOf(victim), SIGKILL);
            victim = Start(config, random(), common);
        }
        common.isOver = true;
        for (const pid_t process : processes) EXPECT_EQ(StatusOf(process), 0);
        EXPECT_GE(common.hits, EnoughHits);

        const std::vector<u8> file = ReadFile();
        EXPECT_LE(file.size(), config.MaxCacheFileSize);
        EXPECT_TRUE(withKills || ReadEntries(file).end == file.size());
        const auto cache = Open(config);
        for (u64 key = 0; key < KeyCount; ++key) {
            Buffer found;
            EXPECT_TRUE(!cache->Find(KeyOf(key), found) || found == DataOf(key, found.Size()));
        }
    };
    for (const auto mode : {StoreMode::Compressed, StoreMode::Updated}) {
        for (const auto kind : {EvictionPolicyKind::None, EvictionPolicyKind::LRUBucketed,
                                EvictionPolicyKind::RandomizedBucketed}) {
            for (const bool withKills : {false, true}) {
                SCOPED_TRACE("store mode " + std::to_string(static_cast<int>(mode)) + ", policy " +
                             std::to_string(static_cast<int>(kind)) + (withKills ? ", with kills" : ""));
                ASSERT_NO_FATAL_FAILURE(run(mode, kind, withKills));
            }
        }
    }
    munmap(shared, sizeof(Common));
}

TEST_F(SharedCacheTest, NothingThatWasStoredIsLost) {
    constexpr u64 KeysOfEach = 100;
    const auto store = [this](u64 first) {
        const auto cache = Open();
        for (u64 key = first; key < first + KeysOfEach; ++key) cache->Store(KeyOf(key), DataOf(key, 500));
    };
    std::vector<pid_t> processes;
    for (u64 i = 0; i < 4; ++i) {
        processes.push_back(fork());
        if (processes.back() != 0) continue;
        store(i * KeysOfEach / 2);  // the next process stores half of these keys, too
        _exit(0);
    }
    for (const pid_t process : processes) EXPECT_EQ(StatusOf(process), 0);

    const std::vector<u8> file = ReadFile();
    const FileContents contents = ReadEntries(file);
    EXPECT_EQ(contents.end, file.size());
    EXPECT_EQ(contents.entries.size(), KeysOfEach * 5 / 2);
    const auto cache = Open();
    for (u64 key = 0; key < KeysOfEach * 5 / 2; ++key) EXPECT_TRUE(Has(*cache, KeyOf(key), DataOf(key, 500)));
}

}  // namespace
}  // namespace ShaderCache

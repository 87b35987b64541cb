#include "shader/program_cache.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "shader/compiled_shaders.h"

namespace BRIVO {
namespace {

using siblings::CompiledVsProgram;

// The runtime's side of the cache.
struct Runtime {
    std::map<u64, std::vector<u8>> values;
    HRESULT findFails = S_OK;
    std::atomic<int> finds = 0;
    std::atomic<int> stores = 0;
    std::mutex mutex;

    static Runtime& Of(u64 device) { return *reinterpret_cast<Runtime*>(device); }
    u64 Handle() { return reinterpret_cast<u64>(this); }

    static HRESULT Find(u64 device, u64, u64, const void* key, u64 keyLength, void* value, u64* length) {
        Runtime& runtime = Of(device);
        const std::lock_guard lock(runtime.mutex);
        ++runtime.finds;
        EXPECT_EQ(keyLength, 8u);
        if (runtime.findFails != S_OK) return runtime.findFails;
        const auto found = runtime.values.find(base::Load<u64>(key));
        if (found == runtime.values.end()) return DXGI_ERROR_NOT_FOUND;
        const u64 room = std::exchange(*length, found->second.size());
        if (room < *length) return DXGI_ERROR_MORE_DATA;
        std::memcpy(value, found->second.data(), *length);
        return S_OK;
    }
    static HRESULT Store(u64 device, u64, u64, const void* key, u64, const void* value, u64 length) {
        Runtime& runtime = Of(device);
        const std::lock_guard lock(runtime.mutex);
        ++runtime.stores;
        const u8* bytes = static_cast<const u8*>(value);
        runtime.values[base::Load<u64>(key)].assign(bytes, bytes + length);
        return E_FAIL;  // nobody minds
    }
    static constexpr ddi::ShaderCacheCallbacks Callbacks{Find, Store};
};

class ProgramCacheTest : public testing::Test {
  protected:
    ProgramCacheTest() { cache_.SetCallbacks(&Runtime::Callbacks); }

    // A program with a kernel of `size` bytes; counts how often it is made.
    auto Maker(u32 size = 100) {
        return [this, size] {
            ++made_;
            const auto kernel = std::make_shared<std::vector<u8>>(size, 7);
            Program<CompiledVsProgram> program{{}, kernel};
            program.record.kernels[0] = {kernel->data(), size};
            return program;
        };
    }

    Runtime runtime_;
    ProgramCache cache_{runtime_.Handle(), 0xC0014, false};
    std::atomic<int> made_ = 0;
};

TEST_F(ProgramCacheTest, MakesAProgramOnce) {
    for (const u32 size : {100u, 5000u}) {  // the second is too large for the first call
        made_ = 0;
        for (int process = 0; process < 2; ++process) {
            const auto program = cache_.LoadOrMake<CompiledVsProgram>(0, size, Maker(size));
            ASSERT_EQ(u32{program.record.kernels[0].count}, size);
            EXPECT_EQ(program.record.kernels[0].data[size - 1], 7);
        }
        EXPECT_EQ(made_, 1);
    }
    EXPECT_EQ(runtime_.finds, 2 + 3);
}

TEST_F(ProgramCacheTest, StoresWhatIsMissingOrDamagedAndNothingAfterAFailure) {
    runtime_.values[1] = std::vector<u8>(300, 0xFF);
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(runtime_.stores, 1) << "in place of the damaged value";
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(made_, 1);

    for (const u32 failure : {0x887A0033u, 0x8007000Eu, 0x80070057u}) {
        runtime_.findFails = MakeResult(failure);
        cache_.LoadOrMake<CompiledVsProgram>(0, 2, Maker());
    }
    EXPECT_EQ(made_, 4);
    EXPECT_EQ(runtime_.stores, 1);
}

TEST_F(ProgramCacheTest, IsOnlyForNewRuntimesWithoutATool) {
    ProgramCache caches[] = {{runtime_.Handle(), 0xC0013, false}, {runtime_.Handle(), 0xC0014, true}};
    for (ProgramCache& cache : caches) {
        cache.SetCallbacks(&Runtime::Callbacks);
        cache.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
        cache.Store(0, 1, CompiledVsProgram{});
    }
    cache_.SetCallbacks(nullptr);
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(runtime_.finds + runtime_.stores, 0);
}

using ProgramCacheThreadsTest = ProgramCacheTest;
TEST_F(ProgramCacheThreadsTest, ShareOneProgram) {
    CompiledShaders shaders;
    auto& map = shaders.Of<CompiledVsProgram>();
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (u64 key = 1; key <= 20; ++key) map.GetOrMake(cache_, 0, key, Maker());
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(made_, 20);
    EXPECT_EQ(runtime_.finds, 20);
}

TEST_F(ProgramCacheTest, AFailedProgramIsMadeByTheNextOne) {
    CompiledShaderMap<CompiledVsProgram> map;
    EXPECT_FALSE(map.Find(cache_, 0, 5));
    const auto fail = []() -> Program<CompiledVsProgram> { throw Exception(E_FAIL); };
    EXPECT_EQ(Guard([&] { map.GetOrMake(cache_, 0, 5, fail); }), E_FAIL);
    map.GetOrMake(cache_, 0, 5, Maker());
    EXPECT_EQ(made_, 1);
    EXPECT_TRUE(map.Find(cache_, 0, 5));
}

}  // namespace
}  // namespace BRIVO

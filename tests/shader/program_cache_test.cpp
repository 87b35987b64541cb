#include "shader/program_cache.h"

#include <gtest/gtest.h>

#include <thread>

#include "shader/compiled_shaders.h"
#include "sim/runtime/runtime.h"

namespace BRIVO {
namespace {

using siblings::CompiledVsProgram;

class ProgramCacheTest : public testing::Test {
  protected:
    ProgramCacheTest() { cache_.SetCallbacks(&runtime_.shaderCacheCallbacks); }

    // Returns a function that makes a program with a kernel of `size` bytes. `made_` counts its calls.
    auto Maker(u32 size = 100) {
        return [this, size] {
            ++made_;
            const auto kernel = std::make_shared<std::vector<u8>>(size, 7);
            Program<CompiledVsProgram> program{{}, kernel};
            program.record.kernels[0] = {kernel->data(), size};
            program.record.vertexShader[0] = 0x78100007;
            program.record.generatedValues[0] = 0x784A0000;
            return program;
        };
    }

    std::size_t Finds() const { return runtime_.CallCount("FindShader"); }
    std::size_t Stores() const { return runtime_.CallCount("StoreShader"); }

    sim::Runtime runtime_;
    ProgramCache cache_{runtime_.NewHandle(), ddi::DdiVersion::Of(ddi::Interface20), false};
    std::atomic<int> made_ = 0;
};

TEST_F(ProgramCacheTest, MakesAProgramOnce) {
    for (const u32 size : {100u, 5000u}) {  // loading the larger program takes two calls
        made_ = 0;
        for (int process = 0; process < 2; ++process) {
            const auto program = cache_.LoadOrMake<CompiledVsProgram>(0, size, Maker(size));
            ASSERT_EQ(u32{program.record.kernels[0].count}, size);
            EXPECT_EQ(program.record.kernels[0].data[size - 1], 7);
        }
        EXPECT_EQ(made_, 1);
    }
    EXPECT_EQ(Finds(), 2 + 3u);
}

TEST_F(ProgramCacheTest, StoresWhatIsMissingOrDamagedAndNothingAfterAFailure) {
    runtime_.shaderCache[std::string("\1\0\0\0\0\0\0\0", 8)] = std::vector<u8>(300, 0xFF);
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(Stores(), 1u) << "in place of the damaged value";
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(made_, 1);

    for (const u32 failure : {0x887A0033u, 0x8007000Eu, 0x80070057u}) {
        runtime_.Fail("FindShader", 1, MakeResult(failure));
        cache_.LoadOrMake<CompiledVsProgram>(0, 2, Maker());
    }
    EXPECT_EQ(made_, 4);
    EXPECT_EQ(Stores(), 1u);
}

TEST_F(ProgramCacheTest, ALargeProgramThatIsGoneAtTheSecondCallIsMadeButNotStored) {
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker(5000));
    runtime_.Fail("FindShader", 2, DXGI_ERROR_NOT_FOUND);
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker(5000));
    EXPECT_EQ(Finds(), 3u);
    EXPECT_EQ(made_, 2);
    EXPECT_EQ(Stores(), 1u);
}

TEST_F(ProgramCacheTest, IsOnlyForNewRuntimesWithoutATool) {
    ProgramCache caches[] = {{runtime_.NewHandle(), ddi::DdiVersion::Of(ddi::Interface20 - 1), false},
                             {runtime_.NewHandle(), ddi::DdiVersion::Of(ddi::Interface20), true}};
    for (ProgramCache& cache : caches) {
        cache.SetCallbacks(&runtime_.shaderCacheCallbacks);
        cache.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
        cache.StoreProgramInShaderCache(0, 1, CompiledVsProgram{});
    }
    cache_.SetCallbacks(nullptr);
    cache_.LoadOrMake<CompiledVsProgram>(0, 1, Maker());
    EXPECT_EQ(Finds() + Stores(), 0u);
}

using ProgramCacheThreadsTest = ProgramCacheTest;
TEST_F(ProgramCacheThreadsTest, ShareOneProgram) {
    CompiledShaders shaders;
    auto& map = shaders.Of<CompiledVsProgram>();
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (u64 key = 1; key <= 20; ++key) map.StoreCompiledShader(cache_, 0, {key}, Maker());
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(made_, 20);
    EXPECT_EQ(Finds(), 20u);
}

TEST(KeyTableTest, ValuesStayWhereTheyAreWhileKeysCollideAndTheTableGrows) {
    const auto keyOf = [](u64 i) { return i << 40 | (i % 3 == 0 ? 0 : 0xFFFFF); };  // first and last slot
    KeyTable<u64> table;
    std::vector<u64*> places;
    for (u64 i = 0; i < 300; ++i) *places.emplace_back(&table[keyOf(i)]) = i;
    for (u64 i = 0; i < places.size(); ++i) {
        ASSERT_EQ(&table[keyOf(i)], places[i]);
        ASSERT_EQ(*places[i], i);
    }
}

TEST_F(ProgramCacheTest, AfterAFailureTheNextCallMakesTheProgram) {
    CompiledShaderMap<CompiledVsProgram> map;
    EXPECT_FALSE(map.LookupCompiledShader(cache_, 0, {5}));
    const auto fail = []() -> Program<CompiledVsProgram> { throw Exception(E_FAIL); };
    EXPECT_EQ(Guard([&] { map.StoreCompiledShader(cache_, 0, {5}, fail); }), E_FAIL);
    map.StoreCompiledShader(cache_, 0, {5}, Maker());
    EXPECT_EQ(made_, 1);
    EXPECT_TRUE(map.LookupCompiledShader(cache_, 0, {5}));
}

}  // namespace
}  // namespace BRIVO

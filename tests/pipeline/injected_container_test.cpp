#include <random>
#include <set>
#include <thread>

#include "tests/pipeline/injection_test.h"

namespace state_test {
namespace {

using BRIVO::ExtensionFunction;
using testing::IsEmpty;

// Each chunk holds a token stream whose last token is the chunk's index in the container.
Bytes ContainerOf(const std::vector<const char*>& tags) {
    const u32 count = static_cast<u32>(tags.size());
    std::vector<u32> words{base::Load<u32>("DXBC"), 0, 0, 0, 0, 1, 0, count};
    for (u32 i = 0; i < count; ++i) words.push_back(32 + 4 * count + 20 * i);
    for (u32 i = 0; i < count; ++i) words.insert(words.end(), {base::Load<u32>(tags[i]), 12, 0x50050, 3, i});
    const u8* bytes = reinterpret_cast<const u8*>(words.data());
    return {bytes, bytes + words.size() * sizeof(u32)};
}

u64 CodeOfChunk(u32 place) {
    const u32 tokens[] = {0x50050, 3, place};
    return CityHash64(tokens, sizeof tokens);
}

using InjectedContainerTest = InjectionTest;

TEST_F(InjectedContainerTest, ItsShaderRunsInPlaceOfTheApplicationsOnce) {
    ProvideShaderCache(app->device);
    app->device.SetBackgroundProcessingMode(0);
    Objects objects(app->device);
    const struct {
        Injection injection;
        u32 chunk;
    } cases[] = {
        {{Injection::Unknown, ContainerOf({"ISGN", "DXIL"}), "", ExtensionFunction::Shader}, 1},
        {{Injection::Container, ContainerOf({"DXIL", "SHEX", "STAT"})}, 1},
        {{Injection::OtherContainer, ContainerOf({"SHDR", "SHEX"})}, 0},
        {{Injection::Container, ContainerOf({"SHEX", "ISGN", "SHEX"})}, 2},
    };
    for (const auto& [injection, chunk] : cases) {
        const sim::PipelineState pipeline = objects.Inject(injection);
        ASSERT_EQ(pipeline.Result(), S_OK);
        EXPECT_EQ(CodeRunBy(objects, pipeline), CodeOfChunk(chunk));
        EXPECT_EQ(runtime.RunBackgroundWork(), 0u) << "a twin would run the application's shader";
    }
    EXPECT_THAT(runtime.shaderCache, IsEmpty());
    EXPECT_EQ(CodeRunBy(objects, objects.Create()), objects.shader.CodeHash());
    runtime.DiscardBackgroundWork();
}

TEST_F(InjectedContainerTest, OptionsSteerTheCompiler) {
    Objects objects(app->device);
    const auto controlsOf = [&](const char* options) {
        EXPECT_EQ(objects.Inject({Injection::Container, ContainerOf({"SHEX"}), options}).Result(), S_OK);
        const siblings::CsCompileOptions last = sim::Compiler().last.compute;
        return std::vector<u32>{last.simdWidth, last.registerCount, last.dispatchAlongX,
                                last.walkTilesAlongY};
    };
    using Controls = std::vector<u32>;
    EXPECT_EQ(controlsOf(""), (Controls{0, 0, 0, 0})) << "the compiler gets none";
    EXPECT_EQ(controlsOf("-DOTHER=3"), (Controls{0, 0, 1, 0}));
    EXPECT_EQ(controlsOf("-DFORCE_CS_SIMD=16 -DDISPATCH_ALONG_Y=1"), (Controls{16, 0, 0, 0}));
    EXPECT_EQ(controlsOf("-DFORCE_TOTAL_GRF_NUM= +256u -DFORCE_TILE_Y_WALK=-1"), (Controls{0, 256, 1, 1}));
    for (const char* malformed : {"-DFORCE_CS_SIMD=wide", "-DFORCE_CS_SIMD=", "-DFORCE_CS_SIMD=2147483648"})
        EXPECT_EQ(objects.Inject({Injection::Container, ContainerOf({"SHEX"}), malformed}).Result(),
                  E_INVALIDARG);
}

TEST_F(InjectedContainerTest, ARefusedRequestIsUsedUpToo) {
    Objects objects(app->device);
    const struct {
        u64 field, value;
        HRESULT result;
    } cases[] = {
        {Injection::KindField, Injection::Unknown, DXGI_ERROR_UNSUPPORTED},
        {Injection::CodeOffsetField, 0, E_INVALIDARG},
        {Injection::CodeOffsetField, ~u64{0} - 31, E_INVALIDARG},
        {Injection::CodeSizeField, 0, E_INVALIDARG},
        {Injection::CodeSizeField, 57, E_INVALIDARG},  // one more than the pages hold
        {Injection::CodeSizeField, 56 + (u64{1} << 32), E_INVALIDARG},
        {Injection::OptionsOffsetField, 4096 - 32, E_INVALIDARG},  // they have no terminating zero
    };
    for (const auto& [field, value, result] : cases) {
        objects.Ask({Injection::Container, ContainerOf({"SHEX"})});
        objects.request.Write(field, value);
        EXPECT_EQ(objects.Create().Result(), result) << field << " = " << value;
        EXPECT_EQ(CodeRunBy(objects, objects.Create()), objects.shader.CodeHash());
    }
    EXPECT_EQ(objects.Inject({Injection::Container, ContainerOf({"ISGN"})}).Result(), E_INVALIDARG);
}

TEST_F(InjectedContainerTest, DamagedContainersAreRefusedOrCompiled) {
    Objects objects(app->device);
    const Bytes whole = ContainerOf({"ISGN", "DXIL", "SHEX"});
    for (auto end = whole.begin(); end != whole.end(); ++end)
        EXPECT_EQ(objects.Inject({Injection::Container, {whole.begin(), end}}).Result(), E_INVALIDARG);

    std::mt19937 random(1);
    const u32 awkward[] = {0, 1, 2, 4, 13, 96, 97, 100, 104, 0x40000000, 0x7FFFFFFF, 0xFFFFFFF8, 0xFFFFFFFF};
    std::set<HRESULT> results;
    for (int round = 0; round < 3000; ++round) {
        Bytes damaged = whole;
        for (u32 changes = 1 + random() % 3; changes > 0; --changes)
            base::Store<u32>(damaged.data(), random() % (whole.size() / 4) * 4,
                             awkward[random() % std::size(awkward)]);
        results.insert(objects.Inject({Injection::Container, damaged}).Result());
    }
    EXPECT_EQ(results, (std::set{S_OK, E_INVALIDARG}));
}

using InjectionThreadsTest = InjectionTest;

TEST_F(InjectionThreadsTest, ARequestIsTakenByTheThreadThatMadeIt) {
    Objects objects(app->device);
    objects.Ask({Injection::Container, ContainerOf({"SHEX"})});
    std::thread([&] { EXPECT_EQ(CodeRunBy(objects, objects.Create()), objects.shader.CodeHash()); }).join();
    EXPECT_EQ(CodeRunBy(objects, objects.Create()), CodeOfChunk(0));
}

}  // namespace
}  // namespace state_test

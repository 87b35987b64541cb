#include <optional>

#include "sim/adapter.h"
#include "tests/fixture.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr u32 Kept = 0xCDCDCDCD;

// The result of a query, and what it leaves in the runtime's memory.
struct Caps {
    HRESULT result;
    std::vector<u32> words;
};

class AdapterCaps : public sim::SimulatorTest {
  protected:
    Caps Ask(u32 type, u32 size, std::optional<u32> info = {}, std::vector<u32> words = {}) {
        const sim::Adapter adapter(runtime, frontEnd);
        words.resize(std::max<std::size_t>(size / 4, 8), Kept);
        const ddi::GetCapsArguments query{type, info ? &*info : nullptr, words.data(), size};
        const HRESULT result = adapter.Call(&ddi::AdapterTable::GetCaps, &query);
        words.resize(size / 4);
        return {result, words};
    }

    sim::FrontEnd frontEnd;
};

TEST_F(AdapterCaps, VersionsFollowTheSupportWord) {
    const std::map<u32, std::pair<std::size_t, u64>> newestBySupport = {
        {0, {2, 0x000C000A00050000}},       {0x20, {3, 0x000C001400080000}},
        {0x60, {4, 0x000C001E00040000}},    {0x80, {5, 0x000C002800030000}},
        {0x100, {6, 0x000C003200040000}},   {0x200, {7, 0x000C003C00040000}},
        {0x400, {8, 0x000C004600060000}},   {0xFE0, {9, 0x000C005000010000}},
        {0x1000, {2, 0x000C000A00050000}},  {0x3000, {10, 0x000C005000040000}},
        {0x7FE0, {16, 0x000C0050005C0000}},
    };
    for (const auto& [support, expected] : newestBySupport) {
        const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::InterfaceSupport, support));
        const auto versions = adapter.SupportedVersions();
        ASSERT_EQ(versions.size(), expected.first) << std::hex << support;
        EXPECT_EQ(versions.back().word, expected.second) << std::hex << support;
    }
}

TEST_F(AdapterCaps, TheRuntimesNewestVersionIsOffered) {
    EXPECT_EQ(sim::Adapter(runtime).SupportedVersions().back().word, sim::Device::Newest.word);
}

TEST_F(AdapterCaps, NoMoreVersionsAreWrittenThanThereIsRoomFor) {
    const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::InterfaceSupport, 0x7FE0));
    const std::vector<ddi::DdiVersion> all = adapter.SupportedVersions();
    constexpr u64 Untouched = 0xCDCDCDCD;
    std::array<u64, 3> versions;
    versions.fill(Untouched);
    u32 count = 2;
    EXPECT_EQ(adapter.Call(&ddi::AdapterTable::GetSupportedVersions, &count, versions.data()), S_OK);
    EXPECT_EQ(count, 2u);
    EXPECT_THAT(versions, testing::ElementsAre(all[0].word, all[1].word, Untouched));
}

TEST_F(AdapterCaps, AreReported) {
    struct Case {
        u32 type;
        std::optional<u32> info;
        std::vector<u32> words;
    };
    const Case cases[] = {
        {1000, {}, {15, 15, 0, 0}},
        {1000, 7, {263, 263}},
        {1002, {}, {1, 1, 1}},
        {1002, {}, {1, 1, 1, 0, 1}},
        {1002, {}, {Kept, Kept, Kept, Kept}},
        {1003, 1, {0x0200FFFF, 0x01000100, 0x0000FFFF, 0, 0}},
        {1003, 2, {Kept}},
        {1005, {}, {0}},
        {1007, {}, {13}},
        {1059, {}, {0}},
        {1060, {}, {15, 15, 0, 0, 0}},
        {1060, 15, {271, 271, 271, 271, 271, 271}},
        {1062, {}, {127}},
        {1067, {}, {0}},
        {1069, {}, {1}},
        {1071, {}, {1}},
        {1077, {}, {1}},
        {1078, {}, {1, 1, 1, 1}},
    };
    for (const auto& [type, info, words] : cases) {
        const Caps caps = Ask(type, static_cast<u32>(words.size() * 4), info);
        EXPECT_EQ(caps.result, S_OK) << type;
        EXPECT_THAT(caps.words, ElementsAreArray(words)) << type;
    }
}

TEST_F(AdapterCaps, SharedAddressesAreReported) {
    frontEnd.ShareAddresses();
    EXPECT_THAT(Ask(1059, 4).words, ElementsAre(7));
}

TEST_F(AdapterCaps, RowMajorTexturesAndCoherentCachesDependOnTheHardware) {
    frontEnd.With(sim::Switch::RowMajorTextures).With(sim::Switch::NotCacheCoherent);
    EXPECT_THAT(Ask(1000, 16).words, ElementsAre(15, 15, 0, 1));
    EXPECT_THAT(Ask(1060, 20).words, ElementsAre(15, 15, 0, 1, 0));
    EXPECT_THAT(Ask(1002, 20).words, ElementsAre(1, 1, 0, 0, 1));
}

TEST_F(AdapterCaps, RefuseUnknownTypesAndWrongSizes) {
    for (const u32 type : {999, 1008, 1011, 1058, 1079}) EXPECT_EQ(Ask(type, 4).result, E_INVALIDARG) << type;
    EXPECT_EQ(Ask(1010, 4).result, E_NOTIMPL);
    // Without `info`, these types accept exactly one size.
    for (const u32 type : {1000, 1001, 1004, 1006, 1009, 1012, 1059, 1060, 1061, 1062, 1067, 1074}) {
        const Caps caps = Ask(type, 24);
        EXPECT_EQ(caps.result, E_INVALIDARG) << type;
        EXPECT_THAT(caps.words, Each(Kept)) << type;
    }
    EXPECT_EQ(Ask(1000, 16, 16).result, E_INVALIDARG);
}

TEST_F(AdapterCaps, ShaderCapsGrowWithTheRuntime) {
    const std::vector<u32> newest = {2, 1, 1, 1, 1, 1, 8, 32, 256, 1, 1, 0, 0, 0, 5, 1};
    frontEnd.With(sim::Switch::WaveMma).With(sim::Switch::AtomicInt64OnDescriptorHeapResource);
    for (const u32 size : {20, 36, 40, 44, 60, 64}) {
        const Caps caps = Ask(1004, size);
        EXPECT_EQ(caps.result, S_OK) << size;
        EXPECT_THAT(caps.words, ElementsAreArray(newest.begin(), newest.begin() + size / 4)) << size;
    }
    frontEnd.With(sim::BlockWord::PlatformCode, 1269).With(sim::Switch::NoDoubleOps);
    EXPECT_THAT(Ask(1004, 36).words, ElementsAre(2, 0, 1, 1, 1, 1, 16, 16, 128));
}

TEST_F(AdapterCaps, OptionsKeepWordsThatTheDriverDoesNotSet) {
    const std::vector<u32> newest = {3, 3, 3, 0, 1, 1, 2, 0, 1,    1, 7,    1,    0,    1, 0, 0,
                                     0, 0, 0, 0, 0, 0, 1, 0, Kept, 0, Kept, Kept, Kept, 1, 0};
    for (const u32 size : {28, 36, 52, 60, 68, 72, 92, 100, 104, 108, 116, 120, 124}) {
        const Caps caps = Ask(1006, size);
        EXPECT_EQ(caps.result, S_OK) << size;
        EXPECT_THAT(caps.words, ElementsAreArray(newest.begin(), newest.begin() + size / 4)) << size;
    }
    EXPECT_EQ(Ask(1006, 56).result, E_INVALIDARG);
}

TEST_F(AdapterCaps, SwizzlePatternsComeFromTheLayoutModule) {
    for (const auto& [type, size] : std::map<u32, u32>{{1001, 104}, {1061, 232}}) {
        SCOPED_TRACE(type);
        const Caps standard = Ask(type, size, 1);
        EXPECT_EQ(standard.result, S_OK);
        EXPECT_EQ(standard.words.back(), 1u);
        const Caps other = Ask(type, size, 14);
        EXPECT_EQ(other.words.back(), 0u);
        EXPECT_NE(other.words, std::vector<u32>(size / 4, 0));
        EXPECT_THAT(Ask(type, size, 15).words, Each(0));
        EXPECT_EQ(Ask(type, size, 16).result, E_INVALIDARG);
    }
}

TEST_F(AdapterCaps, HighestLevelIsTheBestThatTheRuntimeAccepts) {
    for (const auto& [accepted, level] :
         std::map<u32, u32>{{2, 2}, {9, 2}, {10, 10}, {11, 11}, {12, 12}, {13, 13}, {99, 13}}) {
        EXPECT_THAT(Ask(1074, 8, {}, {accepted}).words, ElementsAre(accepted, level));
    }
    EXPECT_EQ(Ask(1074, 8, {}, {1}).result, E_INVALIDARG);
    EXPECT_EQ(Ask(1074, 8, {}, {0x80000000}).result, E_INVALIDARG);
}

TEST_F(AdapterCaps, ShaderModelsAreCountedThenListed) {
    const sim::Adapter adapter(runtime);
    u32 count = 0;
    std::vector<u32> models;
    struct {
        u32* count;
        u32* models;
    } list{&count, nullptr};
    const ddi::GetCapsArguments query{1012, nullptr, &list, sizeof list};
    EXPECT_EQ(adapter.Call(&ddi::AdapterTable::GetCaps, &query), S_OK);
    ASSERT_EQ(count, 13u);
    models.resize(count);
    list.models = models.data();
    EXPECT_EQ(adapter.Call(&ddi::AdapterTable::GetCaps, &query), S_OK);
    EXPECT_EQ(models.front(), 0x50015u);
    EXPECT_EQ(models.back(), 0x60055u);
}

TEST_F(AdapterCaps, ProtectedSessionsNeedTheirHardwareAndTheirInterface) {
    EXPECT_THAT(Ask(1057, 8).words, ElementsAre(Kept, 0));
    frontEnd.With(sim::Switch::ProtectedSessions);
    EXPECT_THAT(Ask(1057, 8).words, ElementsAre(Kept, 1));
    EXPECT_THAT(Ask(1072, 8).words, ElementsAre(Kept, 1));
    frontEnd.Without(sim::Switch::Interface70);
    EXPECT_THAT(Ask(1057, 8).words, ElementsAre(Kept, 1));
    EXPECT_THAT(Ask(1072, 8).words, ElementsAre(Kept, 0));
}

TEST_F(AdapterCaps, ProtectedSessionsAreOfOneType) {
    std::array<u32, 4> guid{Kept, Kept, Kept, Kept};
    const auto ask = [this](void* type) {
        std::vector<u32> data(4);
        base::Store<void*>(data.data(), 8, type);
        return Ask(1073, 16, {}, data).result;
    };
    EXPECT_EQ(ask(&guid), S_OK);
    EXPECT_THAT(guid, Each(Kept));
    frontEnd.With(sim::Switch::ProtectedSessions);
    EXPECT_EQ(ask(nullptr), E_INVALIDARG);
    EXPECT_EQ(ask(&guid), S_OK);
    EXPECT_THAT(guid, ElementsAre(0x62B0084E, 0x4DAAC70E, 0xFF3009A1, 0x82045A8D));
}

}  // namespace

#include <random>
#include <set>

#include "tests/pipeline/library_test.h"

namespace state_test {
namespace {

using testing::AnyOf;
using testing::IsEmpty;

class LibraryDamageTest : public PipelineTest {
  protected:
    // Loads one entry and, if `list` is set, records work with it. It is not run: the GPU may refuse damaged
    // commands.
    HRESULT Use(const TwoKinds& parts, const Bytes& serialized, u32 index) {
        const sim::PipelineLibrary library(app->device, serialized);
        if (library.Result() != S_OK) return library.Result();
        const sim::PipelineState pipeline = library.Load(parts.Description(index), index);
        if (pipeline.Result() != S_OK || list == nullptr) return pipeline.Result();
        list->Call(slot::SetPipelineState, pipeline.Handle());
        if (index == TwoKinds::Compute) {
            list->Call(slot::SetComputeRootSignature, parts.signature.Handle());
            list->Call(slot::Dispatch, 1, 1, 1);
        } else {
            list->Call(slot::SetGraphicsRootSignature, parts.signature.Handle());
            list->Call(slot::DrawInstanced, 3, 1, 0, 0);
        }
        list->Close();
        EXPECT_THAT(list->TakeErrors(), IsEmpty());
        app->allocator.Reset();
        list->Reset(app->pool);
        return S_OK;
    }

    const sim::CommandList* list = nullptr;
};

TEST_F(LibraryDamageTest, AnEntryThatIsCutOffIsRefused) {
    const TwoKinds parts(app->device);
    const Bytes whole = parts.Serialized();
    const u64 second = BlobAt(whole, TwoKinds::Graphics);
    for (auto end = whole.begin() + 1; end != whole.end(); ++end)
        ASSERT_EQ(Use(parts, {whole.begin(), end}, TwoKinds::Graphics), E_INVALIDARG) << end - whole.begin();

    Bytes onlyCompute(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(second));
    base::Store<u64>(onlyCompute.data(), 28, 0);
    EXPECT_EQ(Use(parts, onlyCompute, TwoKinds::Compute), S_OK);
    for (auto end = onlyCompute.begin() + 1; end != onlyCompute.end(); ++end)
        ASSERT_EQ(Use(parts, {onlyCompute.begin(), end}, TwoKinds::Compute), E_INVALIDARG);
}

TEST_F(LibraryDamageTest, NoOtherCommandsReachACommandBuffer) {
    const TwoKinds parts(app->device);
    const Bytes whole = parts.Serialized();
    constexpr u32 Headers[] = {412, 420, 436, 456, 472, 480, 516, 524, 552, 564, 576};
    constexpr u32 TargetCount = 8, ViewCount = 64, ElementBytes = 228, InstancingCount = 236, Stages = 256,
                  Mode = 264;
    const auto useWith = [&](u32 offset, u32 flipped) {
        Bytes damaged = whole;
        damaged.at(BlobAt(whole, TwoKinds::Graphics) + offset) ^= flipped;
        return Use(parts, damaged, TwoKinds::Graphics);
    };
    for (const u32 header : Headers) {
        EXPECT_EQ(useWith(header, 2), E_INVALIDARG) << "the length at " << header;
        EXPECT_EQ(useWith(header + 3, 1), E_INVALIDARG) << "the kind at " << header;
    }
    for (const u32 field : {TargetCount, ViewCount, ElementBytes, InstancingCount, Stages, Mode})
        EXPECT_EQ(useWith(field, 8), E_INVALIDARG) << field;
}

TEST_F(LibraryDamageTest, ChangedBytesGiveAnErrorOrAPipelineState) {
    const TwoKinds parts(app->device);
    const sim::CommandList recording = NewList();
    list = &recording;
    const Bytes whole = parts.Serialized();
    const u64 second = BlobAt(whole, TwoKinds::Graphics);
    // Half of the changes go to a byte that is not 0, because the driver is more likely to read it: most
    // bytes of a library are never read.
    std::vector<u64> places[2];
    for (u64 i = 0; i + sizeof(u32) <= whole.size(); ++i) {
        if (whole[i] != 0) places[i >= second].push_back(i);
    }
    std::mt19937 random(1);
    const u32 awkward[] = {0, 1, 2, 9, 33, 255, 344, 4096, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF8, 0xFFFFFFFF};
    std::set<HRESULT> results;
    for (u32 round = 0; round < 4000; ++round) {
        const u32 index = round % 2;
        Bytes damaged = whole;
        for (u32 changes = 1 + random() % 4; changes > 0; --changes) {
            const u64 place = random() % 2 != 0 ? places[index][random() % places[index].size()]
                                                : random() % (places[index].back() + 1);
            base::Store<u32>(damaged.data(), place, awkward[random() % std::size(awkward)]);
        }
        results.insert(Use(parts, damaged, index));
    }
    EXPECT_THAT(results, testing::IsSupersetOf({S_OK, E_INVALIDARG}));
    EXPECT_THAT(results, testing::Each(AnyOf(S_OK, E_INVALIDARG, E_OUTOFMEMORY)));
}

TEST_F(LibraryDamageTest, FailuresLeaveNothing) {
    const Bytes serialized = TwoKinds(app->device).Serialized();
    const auto scenario = [&] {
        const TwoKinds parts(app->device);
        const sim::PipelineLibrary library(app->device, serialized);
        if (!Errors().empty() || parts.signature.Result() != S_OK || library.Result() != S_OK) return;
        const sim::Shader shader(app->device, parts.signature, {1}, {library.Handle(), TwoKinds::Compute});
        Errors();
        u32 count = 2;
        for (const u32 kind : {TwoKinds::Compute, TwoKinds::Graphics}) {
            for (const u32 index : {kind, count}) {  // the first is loaded, the second compiled and added
                const sim::PipelineState pipeline = library.Load(parts.Description(kind), index);
                EXPECT_THAT(pipeline.Result(), AnyOf(S_OK, E_OUTOFMEMORY, E_FAIL));
                EXPECT_EQ(pipeline.Handle()->object != nullptr, pipeline.Result() == S_OK);
                if (index == count && pipeline.Result() == S_OK) ++count;
            }
        }
        EXPECT_EQ(base::Load<u32>(library.Serialize().data()), count);
    };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

}  // namespace
}  // namespace state_test

#include <set>
#include <thread>

#include "core/adapter.h"
#include "core/device.h"
#include "platform/control.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/failures.h"
#include "tests/fixture.h"
#include "tests/passes/references.h"
#include "tests/random_draws.h"
#include "tests/target_views.h"
#include "tokens/shader.h"

// Tests the passes as they affect an application: chosen in the control panel, and triggered by a barrier.

namespace passes_test {
namespace {

using ddi::Format;
using sim::Transition;
using testing::IsEmpty;
using State = ddi::ResourceState;

constexpr ddi::HeapDescription ScreenMemory{.memoryPool = 1, .flags = ddi::HeapDescription::Primary};
constexpr std::size_t AntiAliasingDispatches = 5, SharpeningDispatches = 2;
constexpr std::size_t AllDispatches = AntiAliasingDispatches + SharpeningDispatches;

struct Chosen {
    u32 antiAliasing = 0, sharpening = 0, strength = 0;
};
constexpr Chosen Both{2, 1, 50};
constexpr std::size_t FailureKinds = 4;

class PresentingTest : public sim::ApplicationTest {
  protected:
    void Choose(Chosen chosen) {
        const std::array<u32, 14> words{
            0, 0, 0, 1, 0, 0, 0, 0, 0, chosen.antiAliasing, 50, 0, chosen.sharpening, chosen.strength};
        const auto bytes = std::bit_cast<std::array<u8, sizeof words>>(words);
        platform::control::SetRegistryValue(
            platform::RegistryRoot::LocalMachine, "Software\\Orvex\\Display\\vrdxtun\\3D",
            {"global", platform::RegistryType::Binary, {bytes.begin(), bytes.end()}});
        StartOn();
    }

    static ddi::ResourceDescription Describe(Format format, u32 width, u32 height, u16 slices = 1) {
        auto description = sim::DescribeTexture(format, width, height, ddi::ResourceFlags::RenderTarget);
        description.depthOrArraySize = slices;
        return description;
    }

    // Returns how many dispatches the present took.
    std::size_t Present(const sim::Resource& image) {
        const sim::CommandList list = NewList();
        Transition(list, image, State::RenderTarget, State::Common);
        return Run(list).dispatches.size();
    }

    Image Presented(const sim::Resource& target, Image image) {
        sim::WriteTexels(app->device, target, image.texels);
        Present(target);
        image.texels = sim::ReadTexels(app->device, target);
        return image;
    }
    Image Presented(const Image& image) {
        return Presented(
            sim::Resource(app->device, Describe(image.format, image.width, image.height), ScreenMemory),
            image);
    }

    // The number of allocations that the passes have made resident, less those that were evicted. Only the
    // passes call MakeResident with flag 1.
    i64 ResidentCount() const {
        i64 count = 0;
        for (const sim::Runtime::Call& call : runtime.Calls()) {
            if (call.name == std::string_view("Evict"))
                count -= base::Load<ddi::EvictArguments>(call.arguments.data()).count;
            if (call.name != std::string_view("MakeResident")) continue;
            if (Failed(call.result) && call.result != E_PENDING) continue;
            const auto arguments = base::Load<ddi::MakeResidentArguments>(call.arguments.data());
            if (arguments.flags == 1) count += arguments.count;
        }
        return count;
    }

    // Creates a device and an image, and presents the image once. Any of this may fail.
    void PresentOnNewDevice() {
        const sim::Device device(app->adapter);
        if (!device.IsCreated()) return;
        {
            const sim::Resource image(device, Describe(Format::B8G8R8A8_UNORM, 4, 4), SizedScreenMemory);
            dispatchCounts.insert(image.Result() == S_OK ? TryToPresent(device, image) : 0);
            EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), IsEmpty());
        }
        runtime.TakeErrors(device.RuntimeHandle());  // discards those of the image's destruction
    }
    // Returns the number of dispatches, 0 also if the application's own objects fail.
    std::size_t TryToPresent(const sim::Device& device, const sim::Resource& image) {
        const sim::CommandAllocator allocator(device);
        if (allocator.Result() != S_OK) return 0;
        const sim::CommandPool pool(device, allocator);
        if (pool.Result() != S_OK) return 0;
        const sim::CommandList list(device, pool);
        if (list.Result() != S_OK || !list.TakeErrors().empty()) return 0;
        Transition(list, image, State::RenderTarget, State::Common);
        list.Close();
        if (!list.TakeErrors().empty()) return 0;
        const sim::CommandQueue queue(device);
        if (queue.Result() != S_OK) return 0;
        runtime.kernel.gpu.ClearLog();
        queue.Execute({&list});
        return runtime.TakeErrors(device.RuntimeHandle()).empty() ? runtime.kernel.gpu.dispatches.size() : 0;
    }
    static constexpr ddi::HeapDescription SizedScreenMemory{
        .size = 1 << 16, .memoryPool = 1, .flags = ddi::HeapDescription::Primary};
    std::set<std::size_t> dispatchCounts;

    const std::array<sim::FailureKind, FailureKinds> kinds{
        sim::FailingCallbacks(runtime),
        {"call of the layout module", [](u64 n) { sim::MemoryLayout().FailCall(static_cast<u32>(n)); },
         [] { return sim::MemoryLayout().callsToFailure.exchange(0) == 0; }},
        sim::FailingCalls("call of the compiler", sim::Compiler()),
        sim::FailingAllocations()};
};

TEST_F(PresentingTest, AntiAliasesFrameAfterFrameInEachMode) {
    Choose({.antiAliasing = 2});
    for (const Format format : {Format::B8G8R8A8_UNORM, Format::R8G8B8A8_UNORM_SRGB,
                                Format::R16G16B16A16_FLOAT, Format::R10G10B10A2_UNORM}) {
        SCOPED_TRACE(static_cast<u32>(format));
        const sim::Resource target(app->device, Describe(format, 45, 31), ScreenMemory);
        const double brightness = format == Format::R16G16B16A16_FLOAT ? 900 : 1;
        for (const Picture& picture : {Noise(0.05, brightness), Bands(0.13, 9)}) {
            const Image image = Draw(picture, format, 45, 31);
            const AntiAliased expected = AntiAlias(image);
            ASSERT_FALSE(expected.hasOverflowed);
            ASSERT_GT(CountDifferences(expected.image, image), 20u);
            EXPECT_TRUE(IsNear(Presented(target, image), expected.image, PackedStepOf(format)));
        }
    }
}

TEST_F(PresentingTest, SharpensWithTheChosenStrength) {
    const struct {
        u32 level, percentage;
        double strength;
        Format format;
    } cases[] = {{1, 0, 0, Format::R8G8B8A8_UNORM},
                 {1, 50, 0.5, Format::R8G8B8A8_UNORM_SRGB},
                 {1, 250, 1, Format::B8G8R8A8_UNORM},
                 {2, 100, 0, Format::R16G16B16A16_FLOAT}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.percentage);
        Choose({.sharpening = c.level, .strength = c.percentage});
        const Image image = Draw(Noise(0.9), c.format, 35, 33);
        EXPECT_TRUE(IsNear(Presented(image), Sharpened(image, c.strength)));
    }
}

TEST_F(PresentingTest, EachSliceIsAntiAliasedAndThenSharpenedOnce) {
    const Image slices[] = {Draw(Shapes(), Format::R8G8B8A8_UNORM, 41, 30),
                            Draw(Bands(0.2, 7), Format::R8G8B8A8_UNORM, 41, 30)};
    Choose({.antiAliasing = 2});
    const Image smooth[] = {Presented(slices[0]), Presented(slices[1])};
    Choose(Both);
    const sim::Resource target(app->device, Describe(Format::R8G8B8A8_UNORM, 41, 30, 2), ScreenMemory);
    for (const u32 i : {0, 1}) sim::WriteTexels(app->device, target, slices[i].texels, i);
    const sim::CommandList list = NewList();
    Transition(list, target, State::RenderTarget, State::Common);
    Transition(list, target, State::Common, State::RenderTarget);
    Transition(list, target, State::RenderTarget, State::Common);
    EXPECT_EQ(Run(list).dispatches.size(), 2 * AllDispatches);
    for (const u32 i : {0, 1}) {
        Image result = slices[i];
        result.texels = sim::ReadTexels(app->device, target, i);
        EXPECT_TRUE(IsNear(result, Sharpened(smooth[i], 0.5))) << i;
    }
}

TEST_F(PresentingTest, ImagesGetThePassesThatSuitThem) {
    constexpr Format Plain = Format::B8G8R8A8_UNORM;
    auto multisampled = Describe(Plain, 8, 8);
    multisampled.sampleCount = 4;
    const struct {
        const char* name;
        Chosen chosen;
        ddi::ResourceDescription description;
        std::size_t dispatches;
        ddi::HeapDescription heap = ScreenMemory;
    } cases[] = {
        {"switched off", {}, Describe(Plain, 8, 8), 0},
        {"not for the screen", Both, Describe(Plain, 8, 8), 0, sim::GpuMemory},
        {"three slices", Both, Describe(Plain, 8, 8, 3), 0},
        {"a buffer", Both, sim::DescribeBuffer(64), 0},
        {"three pixels", Both, Describe(Plain, 1, 3), SharpeningDispatches},
        {"four pixels", Both, Describe(Plain, 2, 2), AllDispatches},
        {"written as packed words", Both, Describe(Format::R10G10B10A2_UNORM, 8, 8), AntiAliasingDispatches},
        {"sRGB without alpha", Both, Describe(Format::B8G8R8X8_UNORM_SRGB, 8, 8), AllDispatches},
        {"multisampled", Both, multisampled, 0},
        {"in place of multisampling", {1, 1}, multisampled, AntiAliasingDispatches},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Choose(c.chosen);
        const sim::Resource image(app->device, c.description, c.heap);
        ASSERT_EQ(image.Result(), S_OK);
        EXPECT_EQ(Present(image), c.dispatches);
    }
}

TEST_F(PresentingTest, OtherStatesOtherListsAndResetRecordingsGetNoPass) {
    Choose(Both);
    const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), ScreenMemory);
    const sim::CommandList list = NewList();
    Transition(list, image, State::RenderTarget, State::Common);
    list.Reset(app->pool);
    Transition(list, image, State::RenderTarget, State::CopySource);
    EXPECT_THAT(Run(list).dispatches, IsEmpty());

    const sim::CommandList takenBack = NewList();
    Transition(takenBack, image, State::RenderTarget, State::Common);
    Transition(takenBack, image, State::Common, State::RenderTarget);
    EXPECT_THAT(Run(takenBack).dispatches, IsEmpty());

    const sim::CommandList compute(app->device, app->pool, ddi::CommandListType::Commands,
                                   ddi::CommandListEngines::Compute);
    Transition(compute, image, State::UnorderedAccess, State::Common);
    EXPECT_THAT(Run(compute).dispatches, IsEmpty());
}

TEST_F(PresentingTest, AnImageThatIsDestroyedBeforeTheCloseGetsNoPass) {
    Choose(Both);
    std::optional<sim::Resource> image(std::in_place, app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8),
                                       ScreenMemory);
    const sim::CommandList list = NewList();
    Transition(list, *image, State::RenderTarget, State::Common);
    image.reset();
    EXPECT_THAT(Run(list).dispatches, IsEmpty());
}

// The runtime closes every list before it destroys it, even if what the list has bound is gone by then. Only
// the address sanitizer notices if the driver reads that.
TEST_F(PresentingTest, ARecordingThatIsGivenUpReadsNothingThatIsGone) {
    Choose(Both);
    BRIVO::ObjectFromHandle<BRIVO::Device>(app->device.Handle()).adapter.profile.RootTableTracking = true;
    const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), ScreenMemory);
    const sim::CommandList list = NewList();
    {
        const sim::Scene scene(*app);
        scene.Bind(list);
        list.Call(slot::SetGraphicsRootDescriptorTable, sim::SceneArguments::Table, scene.views.GpuStart());
        Transition(list, image, State::RenderTarget, State::Common);
    }
    list.Close();
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
}

TEST_F(PresentingTest, WithoutPassesTheCommandsAreThoseOfAnyImage) {
    const auto commandsOf = [&](Chosen chosen, const ddi::HeapDescription& heap, u32 engines) {
        Choose(chosen);
        const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), heap);
        const sim::CommandList list(app->device, app->pool, ddi::CommandListType::Commands, engines);
        Transition(list, image, State::CopyDestination, State::Common);
        std::vector<std::string> names;
        for (const sim::KeptCommand& command : Run(list).commands) names.emplace_back(command->Name());
        return names;
    };
    using Engines = ddi::CommandListEngines;
    for (const u32 engines : {Engines::Graphics, Engines::Compute, Engines::Copy}) {
        SCOPED_TRACE(engines);
        const auto plain = commandsOf({}, sim::GpuMemory, engines);
        EXPECT_EQ(commandsOf({}, ScreenMemory, engines), plain);
        EXPECT_EQ(commandsOf(Both, sim::GpuMemory, engines), plain);
        EXPECT_EQ(commandsOf(Both, ScreenMemory, engines) == plain, engines != Engines::Graphics);
    }
}

class PresentingUnderD3D9On12Test : public PresentingTest {
  protected:
    PresentingUnderD3D9On12Test() {
        platform::control::SetSimulatedModules({"C:\\Windows\\d3d9on12.dll"});
        Choose(Both);
    }
};

TEST_F(PresentingUnderD3D9On12Test, DrawsAfterPassesHaveTheirState) {
    const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 2, 2));
    sim::RandomDraws caller(*app, 7);
    const sim::CommandList list = NewList();
    caller.Begin(list);
    for (int i = 0; i < 200; ++i) {
        caller.Next()(list);
        if (i % 10 == 0) Transition(list, image, State::RenderTarget, State::Common);
    }
    const sim::Gpu& gpu = Run(list);
    EXPECT_GE(gpu.dispatches.size(), 20 * AllDispatches);
    caller.Check(gpu.draws);
}

TEST_F(PresentingUnderD3D9On12Test, ADispatchAfterPassesHasItsState) {
    using ddi::RootParameter;
    const sim::Device& device = app->device;
    const ddi::DescriptorRange range{.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 1};
    const RootParameter parameters[] = {{.type = RootParameter::Constants, .use = {0, 0, 1}},
                                        {.type = RootParameter::DescriptorTable, .table = {1, &range}}};
    const sim::RootSignature signature(device, {2, parameters});
    const auto shader = [] { tokens::RWByteAddressBuffer{0}.Store(0, tokens::ConstantBuffer{0, 1}.Get(0)); };
    const sim::ComputePipeline pipeline(device, signature, tokens::WriteShader(shader));
    const sim::Resource output(device, sim::DescribeBuffer(4, ddi::ResourceFlags::UnorderedAccess));
    const sim::Resource image(device, Describe(Format::B8G8R8A8_UNORM, 8, 8));
    const sim::ViewHeap views(device, 3);
    views.SetBufferToWrite(2, output, {.count = 1});

    const sim::CommandList list = NewList();
    views.Bind(list);
    list.Call(slot::SetPipelineState, pipeline.state.Handle());
    list.Call(slot::SetComputeRootSignature, signature.Handle());
    list.Call(slot::SetComputeRoot32BitConstant, 0, 0x600D, 0);
    list.Call(slot::SetComputeRootDescriptorTable, 1, views.GpuHandle(2));
    Transition(list, image, State::RenderTarget, State::Common);
    list.Call(slot::Dispatch, 3, 1, 1);
    const sim::Gpu& gpu = Run(list);
    ASSERT_EQ(gpu.dispatches.size(), AllDispatches + 1);
    EXPECT_EQ(gpu.dispatches.back().groups[0], 3u);
    EXPECT_EQ(sim::ReadDwords(device, output)[0], 0x600Du);
}

TEST_F(PresentingTest, APassThatCannotBecomeResidentWaitsForTheNextFrame) {
    Choose({.antiAliasing = 2});
    {
        const sim::Resource warmUp(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), ScreenMemory);
        const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), ScreenMemory);
        Present(warmUp);
        const sim::CommandList list = NewList();
        Transition(list, image, State::RenderTarget, State::Common);
        runtime.Fail("MakeResident", 2);
        EXPECT_THAT(Run(list).dispatches, IsEmpty());
        EXPECT_EQ(Present(image), AntiAliasingDispatches);
    }
    Stop();
    EXPECT_EQ(ResidentCount(), 0);
}

// The parameter selects the kind of failure.
class EachFailureTest : public PresentingTest, public testing::WithParamInterface<std::size_t> {};

TEST_P(EachFailureTest, CostsOnePassAtMost) {
    Choose(Both);
    const sim::FailureKind& kind = kinds[GetParam()];
    sim::FailEachInTurn(kind, [&](u64 n) {
        runtime.ClearLog();
        kind.begin(n);
        PresentOnNewDevice();
        EXPECT_EQ(ResidentCount(), 0);
        return kind.end();
    });
    // The application itself needs no compiler here, so a failure of the compiler never costs the frame.
    std::set<std::size_t> expected{SharpeningDispatches, AntiAliasingDispatches, AllDispatches};
    if (kind.name != std::string_view("call of the compiler")) expected.insert(0);
    EXPECT_EQ(dispatchCounts, expected) << kind.name;
}

INSTANTIATE_TEST_SUITE_P(OfOneKind, EachFailureTest, testing::Range<std::size_t>(0, FailureKinds));

// Failures that fall inside the recording of the passes. The parameter says whether D3D9On12 is loaded.
class CutOffPassTest : public PresentingTest, public testing::WithParamInterface<bool> {
  protected:
    using Texels = std::vector<u64>;
    static constexpr u32 Width = 12, Height = 10;

    CutOffPassTest() {
        if (GetParam()) platform::control::SetSimulatedModules({"C:\\Windows\\d3d9on12.dll"});
        wholeResults.insert(first.texels);
        for (const Chosen chosen : {Chosen{2}, Chosen{0, 1, 50}, Both}) {
            Choose(chosen);
            wholeResults.insert(Presented(first).texels);
        }
        nextResult = Presented(next).texels;
    }

    // Presents a frame with the n-th failure after some dispatches of the application, and then a frame
    // without failures. Returns whether there was an n-th.
    bool PresentWithFailure(const sim::FailureKind& kind, u64 n, u32 dispatchesBefore) {
        const sim::Device& device = app->device;
        const ddi::RootParameter constant{.type = ddi::RootParameter::Constants, .use = {0, 0, 1}};
        const sim::RootSignature signature(device, {1, &constant});
        const sim::ComputePipeline pipeline(device, signature, tokens::WriteShader([] {}));
        const sim::Resource image(device, Describe(first.format, Width, Height, 2),
                                  GetParam() ? sim::GpuMemory : ScreenMemory);
        for (const u32 slice : {0, 1}) sim::WriteTexels(device, image, first.texels, slice);
        const sim::CommandAllocator allocator(device);
        const sim::CommandPool pool(device, allocator);
        const sim::CommandList list(device, pool);
        list.Call(slot::SetPipelineState, pipeline.state.Handle());
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        for (u32 i = 0; i < dispatchesBefore; ++i) {
            list.Call(slot::SetComputeRoot32BitConstant, 0, i, 0);
            list.Call(slot::Dispatch, 1, 1, 1);
        }

        kind.begin(n);
        Transition(list, image, State::Common, State::Common);  // the barrier itself writes nothing
        if (!GetParam()) list.Close();
        const bool wasReached = kind.end();
        if (GetParam()) {
            list.Call(slot::Dispatch, 1, 1, 1);
            list.Close();
        }
        EXPECT_THAT(list.TakeErrors(), IsEmpty());
        if (HasFailure()) return false;

        const sim::Gpu& gpu = runtime.kernel.gpu;
        runtime.kernel.gpu.ClearLog();
        EXPECT_THAT(app->Execute({&list}), IsEmpty());
        if (GetParam()) {
            EXPECT_EQ(gpu.dispatches.back().descriptor, gpu.dispatches.front().descriptor);
        }
        for (const u32 slice : {0, 1})
            EXPECT_TRUE(wholeResults.contains(sim::ReadTexels(device, image, slice))) << slice;
        EXPECT_EQ(Presented(next).texels, nextResult);
        return wasReached;
    }

    void FailEach(const sim::FailureKind& kind, u32 dispatchesBefore) {
        SCOPED_TRACE(testing::Message() << "after " << dispatchesBefore << " dispatches");
        sim::FailEachInTurn(kind, [&](u64 n) { return PresentWithFailure(kind, n, dispatchesBefore); });
    }

    const Image first = Draw(Bands(0.2, 3), Format::B8G8R8A8_UNORM, Width, Height);
    const Image next = Draw(Bands(0.3, 4, true), Format::B8G8R8A8_UNORM, Width, Height);
    std::set<Texels> wholeResults;  // after no pass, either one, and both
    Texels nextResult;
};

TEST_P(CutOffPassTest, LeavesNoErrorAndDoesNotAffectTheNextFrame) {
    ASSERT_EQ(wholeResults.size(), 4u);
    for (const sim::FailureKind& kind : kinds) FailEach(kind, 1);
    // After 50 dispatches, the list's first chunks of memory are nearly full.
    FailEach(kinds.back(), 50);
}

INSTANTIATE_TEST_SUITE_P(AtCloseAndAtTheBarrier, CutOffPassTest, testing::Bool());

using PresentingThreads = PresentingTest;

TEST_F(PresentingThreads, MakeTheObjectsOfOneImageResidentOnce) {
    constexpr i64 ObjectsWithMemory = 1 + 6 + 2;  // the device's, then the image's for each pass
    Choose(Both);
    const sim::Resource image(app->device, Describe(Format::B8G8R8A8_UNORM, 8, 8), ScreenMemory);
    const sim::CommandAllocator otherAllocator(app->device);
    const sim::CommandPool otherPool(app->device, otherAllocator);
    const sim::CommandList first = NewList(), second(app->device, otherPool);
    const auto present = [&](const sim::CommandList* list) {
        Transition(*list, image, State::RenderTarget, State::Common);
        list->Close();
    };
    { const std::jthread one(present, &first), other(present, &second); }
    EXPECT_EQ(ResidentCount(), ObjectsWithMemory);
    EXPECT_THAT(app->Execute({&first, &second}), IsEmpty());
    EXPECT_EQ(runtime.kernel.gpu.dispatches.size(), 2 * AllDispatches);
}

}  // namespace
}  // namespace passes_test

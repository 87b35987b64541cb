#include "ddi/format.h"
#include "entry/device/fence.h"
#include "entry/device/presentation.h"
#include "resources/resource.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/entry/device_test.h"

namespace {

using BRIVO::HandleRecord;
using ddi::Format;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr u32 Kept = 0xCDCDCDCD;

class SmallEntries : public sim::DeviceTest {
  protected:
    using DeviceTest::DeviceTest;
};

TEST_F(SmallEntries, CreationsWithoutArgumentsAreRefused) {
    const sim::PrivateMemory layout;
    device->Call(slot::CreateElementLayout, nullptr, layout.Handle());
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    const sim::Device older(*adapter, ddi::DdiVersion::Of(ddi::Interface10));
    EXPECT_EQ(older.Call(slot::OlderCreateCommandQueue, nullptr), E_INVALIDARG);
}

TEST_F(SmallEntries, PrivateSizesIncludeTheVideoModulesShare) {
    const u32 arguments[8] = {};
    sim::Video().answer = 100;
    for (const auto slot : {slot::CalcPrivateCommandAllocatorSize, slot::CalcPrivateCommandListSize,
                            slot::CalcPrivateFenceSize, slot::CalcPrivateCommandPoolSize}) {
        EXPECT_EQ(device->Call(slot, arguments), 124u) << slot.number;
        EXPECT_THAT(sim::Video().TakeCalls(), ElementsAre(slot.number));
    }
    for (const auto slot : {slot::CalcPrivateCommandListSize, slot::CalcPrivateDescriptorHeapSize}) {
        EXPECT_EQ(device->Call(slot, nullptr), 0u) << slot.number;
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    }
    EXPECT_EQ(device->Call(slot::CalcPrivateProtectedResourceSessionSize, arguments), 100u);
    const ddi::OpenHeapAndResourceArguments opening{};
    const ddi::HeapAndResourceSizes opened =
        device->Call(slot::CalcPrivateOpenedHeapAndResourceSizes, &opening, 0);
    EXPECT_THAT((std::array{opened.heap, opened.resource}), ElementsAre(244, 1732));
    EXPECT_EQ(device->Call(slot::CalcPrivateOpenedHeapAndResourceSizes, nullptr, 0).resource, 100u);
}

TEST_F(SmallEntries, SomeOnlyCallTheVideoModule) {
    const void* arguments = &Kept;
    HandleRecord session{};
    sim::Video().answer = static_cast<u32>(E_FAIL);  // the driver ignores it
    EXPECT_EQ(device->Call(slot::GetImplicitPhysicalAdapterMask), 0u);
    EXPECT_EQ(device->Call(slot::GetPresentPrivateDriverDataSize, arguments), 0u);
    EXPECT_EQ(device->Call(slot::CreateProtectedResourceSession, arguments, &session, u64{1}), S_OK);
    device->Call(slot::DestroyProtectedResourceSession, &session);
    device->Call(slot::ForwardDeviceUintToVideoModule, 5u);
    EXPECT_THAT(
        sim::Video().TakeCalls(),
        ElementsAre(slot::GetImplicitPhysicalAdapterMask.number, slot::GetPresentPrivateDriverDataSize.number,
                    slot::CreateProtectedResourceSession.number, slot::DestroyProtectedResourceSession.number,
                    slot::ForwardDeviceUintToVideoModule.number));
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(SmallEntries, ProtectedSessionsArePlaceholders) {
    const sim::PrivateMemory session(device->Call(slot::CalcPrivateProtectedSessionSize, &Kept));
    ASSERT_EQ(device->Call(slot::CreateProtectedSessionStub, &Kept, session.Handle()), S_OK);
    EXPECT_EQ(base::Load<HandleRecord*>(session.Handle()->object, 8), session.Handle());
    device->Call(slot::DestroyProtectedSessionStub, session.Handle());
    EXPECT_EQ(session.Handle()->object, nullptr);

    u32 count = Kept;
    device->Call(slot::FillProtectedSessionSupportFlags, 0, &count, nullptr);
    ASSERT_EQ(count, 3u);
    u64 entries[4]{};
    device->Call(slot::FillProtectedSessionSupportFlags, 0, nullptr, entries);
    device->Call(slot::FillProtectedSessionSupportFlags, 0, &count, entries);
    EXPECT_THAT(entries, ElementsAre(3, 3, 3, 0));
    EXPECT_EQ(device->Call(slot::ProtectedSessionQueryStub), 2u);
    EXPECT_THAT(Errors(), IsEmpty()) << "the missing count is not reported";
    EXPECT_THAT(sim::Video().TakeCalls(), IsEmpty());
}

TEST_F(SmallEntries, FencesKnowWhetherAnyEntryIsFlagged) {
    BRIVO::FenceEntry entries[3] = {};
    entries[1].flags = 2;
    BRIVO::FenceArguments arguments{2, entries};
    sim::PrivateMemory memory;
    const auto isFlagged = [&] {
        return BRIVO::ObjectFromHandle<BRIVO::Fence>(memory.Handle()).isAnyFlagged;
    };

    ASSERT_EQ(device->Call(slot::CreateFence, memory.Handle(), &arguments), S_OK);
    EXPECT_FALSE(isFlagged());
    device->Call(slot::DestroyFence, memory.Handle());
    EXPECT_EQ(memory.Handle()->object, nullptr);

    entries[2].flags = 3;
    arguments.count = 3;
    ASSERT_EQ(device->Call(slot::CreateFence, memory.Handle(), &arguments), S_OK);
    EXPECT_TRUE(isFlagged());
    device->Call(slot::DestroyFence, memory.Handle());
    EXPECT_THAT(sim::Video().TakeCalls(), ElementsAre(slot::CreateFence.number, slot::CreateFence.number,
                                                      slot::DestroyFence.number, slot::DestroyFence.number));

    EXPECT_EQ(device->Call(slot::CreateFence, nullptr, &arguments), E_INVALIDARG);
    sim::FailAllocation(2);
    EXPECT_EQ(device->Call(slot::CreateFence, memory.Handle(), &arguments), E_OUTOFMEMORY);
    sim::FailAllocation(0);
    EXPECT_EQ(memory.Handle()->object, nullptr);
    EXPECT_THAT(sim::Video().TakeCalls(), IsEmpty());
}

TEST_F(SmallEntries, UnknownFormatsAreReportedAsErrors) {
    u32 answer = Kept;
    for (const Format format : {Format::Unknown, Format{u32(Format::B4G4R4A4_UNORM) + 1}}) {
        device->Call(slot::CheckFormatSupport, format, &answer);
        device->Call(slot::CheckMultisampleQualityLevels, format, 1u, 0u, &answer);
    }
    device->Call(slot::CheckMultisampleQualityLevels, Format::R8G8B8A8_UNORM, 33u, 0u, &answer);
    device->Call(slot::CheckFormatSupport, Format::R8G8B8A8_UNORM, nullptr);
    EXPECT_EQ(answer, Kept);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG, E_INVALIDARG,
                                      E_INVALIDARG));
    EXPECT_THAT(sim::Video().TakeCalls(), IsEmpty());
}

TEST_F(SmallEntries, TiledResourcesHaveFewerSampleCounts) {
    struct Case {
        ddi::Format format;
        u32 samples, flags, levels;
    };
    constexpr u32 Tiled = 1;
    const Case cases[] = {
        {Format::R8G8B8A8_UNORM, 4, 0, 1},         {Format::R8G8B8A8_UNORM, 3, 0, 0},
        {Format::R8G8B8A8_UNORM, 8, 0, 1},         {Format::R8G8B8A8_UNORM, 8, Tiled, 0},
        {Format::R8G8B8A8_UNORM, 4, Tiled, 1},     {Format::R32G32B32A32_FLOAT, 4, Tiled, 0},
        {Format::R32G32B32A32_FLOAT, 1, Tiled, 1},
    };
    for (const Case& c : cases) {
        u32 levels = Kept;
        device->Call(slot::CheckMultisampleQualityLevels, c.format, c.samples, c.flags, &levels);
        EXPECT_EQ(levels, c.levels) << "format " << u32(c.format) << ", samples " << c.samples << ", flags "
                                    << c.flags;
    }
}

TEST_F(SmallEntries, OnlyTheFirstNodeHasAGpu) {
    std::array<u32, 4> map;
    for (const u32 count : {0u, 1u, 3u}) {
        map.fill(Kept);
        device->Call(slot::QueryNodeMap, count, map.data());
        EXPECT_EQ(map[0], count == 0 ? Kept : 0);
        EXPECT_EQ(map[1], count == 3 ? ~0u : Kept);
        EXPECT_EQ(map[3], Kept);
    }
}

TEST_F(SmallEntries, ReservedResourcesPackTheirSmallMips) {
    const auto packing = [this](const sim::Resource& resource) {
        std::array<u32, 2> mipsAndTiles{Kept, Kept};
        device->Call(slot::GetMipPacking, resource.Handle(), &mipsAndTiles[0], &mipsAndTiles[1]);
        return mipsAndTiles;
    };
    const sim::Resource buffer(*device, sim::DescribeBuffer(100'000), sim::Resource::Reserved{});
    EXPECT_THAT(packing(buffer), ElementsAre(2, 2));
    ddi::ResourceDescription description = sim::DescribeTexture(Format::R8G8B8A8_UNORM, 1024, 1024);
    description.layout = ddi::TextureLayout::Undefined64K;
    description.mipCount = 11;
    const sim::Resource texture(*device, description, sim::Resource::Reserved{});
    EXPECT_THAT(packing(texture), ElementsAre(7, 1));
}

TEST_F(SmallEntries, DisplayModesAreSetByAllocation) {
    const sim::Resource image(*device, sim::DescribeTexture(Format::R8G8B8A8_UNORM, 64, 64));
    const auto* object = &BRIVO::ObjectFromHandle<BRIVO::Resource>(image.Handle());
    BRIVO::DisplayModeArguments arguments{&BRIVO::ObjectFromHandle<BRIVO::Device>(device->Handle()), object};
    EXPECT_EQ(device->Call(slot::SetDisplayMode, &arguments), S_OK);
    arguments = {device->Handle(), image.Handle()};
    EXPECT_EQ(device->Call(slot::SetDisplayMode, &arguments), S_OK);
    for (const auto& call : runtime.ArgumentsOf<ddi::SetDisplayModeArguments>("SetDisplayMode"))
        EXPECT_EQ(call.allocation, object->Allocation());
    EXPECT_EQ(runtime.CallCount("SetDisplayMode"), 2u);
    EXPECT_NE(object->Allocation(), 0u);
    runtime.Fail("SetDisplayMode", 1, E_ACCESSDENIED);
    EXPECT_EQ(device->Call(slot::SetDisplayMode, &arguments), E_ACCESSDENIED);
    arguments.image = nullptr;
    EXPECT_EQ(device->Call(slot::SetDisplayMode, &arguments), E_INVALIDARG);
}

TEST_F(SmallEntries, GammaControlPointsAreLinear) {
    BRIVO::GammaCaps caps;
    const BRIVO::GammaCapsArguments arguments{nullptr, &caps};
    EXPECT_EQ(device->Call(slot::GetGammaCaps, &arguments), S_OK);
    EXPECT_EQ(device->Call(slot::GetGammaCaps, nullptr), S_OK);
    EXPECT_EQ(caps.highestValue, 1);
    EXPECT_EQ(caps.controlPointCount, 256u);
    EXPECT_EQ(caps.positions[1], 1.0f / 255);
    EXPECT_EQ(caps.positions[255], 1);
}

TEST_F(SmallEntries, PresentDurationsComeFromTheKernelModeDriver) {
    BRIVO::PresentDurationArguments arguments{device->Handle(), 3, 166'000, Kept, Kept};
    runtime.escape = [](void* data, u32 size) {
        u32* words = static_cast<u32*>(data);
        EXPECT_THAT(std::vector(words, words + size / 4), ElementsAre(16, 0, 102, 0, 3, 166'000, 0, 0));
        words[6] = 100'000;
        words[7] = 200'000;
        return S_OK;
    };
    EXPECT_EQ(device->Call(slot::CheckPresentDurationSupport, &arguments), S_OK);
    EXPECT_EQ(arguments.closestSmaller, 100'000u);
    EXPECT_EQ(arguments.closestLarger, 200'000u);

    arguments.device = &BRIVO::ObjectFromHandle<BRIVO::Device>(device->Handle());
    runtime.Fail("Escape");
    EXPECT_EQ(device->Call(slot::CheckPresentDurationSupport, &arguments), S_OK);
    EXPECT_EQ(arguments.closestSmaller | arguments.closestLarger, 0u);
    arguments.device = nullptr;
    EXPECT_EQ(device->Call(slot::CheckPresentDurationSupport, &arguments), E_INVALIDARG);
}

}  // namespace

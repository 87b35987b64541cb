#include "resources/resource.h"

#include "platform/control.h"
#include "sim/slots.h"
#include "tests/resources/fixture.h"

namespace BRIVO {
namespace {

constexpr ddi::DdiVersion Oldest = ddi::DdiVersion::Of(ddi::Interface2, 3);
constexpr ddi::DdiVersion Middle = ddi::DdiVersion::Of(ddi::Interface30, 0);

ddi::ResourceDescription DescribeSwizzled(Format format, u32 flags = 0) {
    ddi::ResourceDescription description = DescribeTexture(format, 256, 256, flags);
    description.layout = TextureLayout::Standard64K;
    return description;
}

constexpr ddi::HeapDescription ScreenMemory{.memoryPool = 1, .flags = ddi::HeapDescription::Primary};

// Makes heaps and resources of every kind, and uses some of them.
void MakeOneOfEach(const sim::Device& device) {
    const sim::Resource heap(device, {.size = MiB, .cpuPageProperty = 1}, sim::Resource::HeapOnly{});
    const sim::Resource buffer(device, DescribeBuffer(4 * MiB), sim::UploadMemory);
    const sim::Resource target(device,
                               DescribeTexture(Format::R8G8B8A8_UINT, 256, 256, ResourceFlags::RenderTarget));
    const sim::Resource placed(
        device, DescribeTexture(Format::D24_UNORM_S8_UINT, 64, 64, ResourceFlags::DepthStencil), buffer, MiB);
    const sim::Resource planes(device, DescribeSwizzled(Format::NV12));
    const sim::Resource tiles(device,
                              DescribeTexture(Format::D32_FLOAT, 512, 512, ResourceFlags::DepthStencil),
                              sim::Resource::Reserved{});
    const sim::Resource image(
        device, DescribeTexture(Format::B8G8R8A8_UNORM, 64, 64, ResourceFlags::RenderTarget), ScreenMemory);
    if (buffer.Result() == S_OK && buffer.Map() != nullptr) buffer.Unmap();
    if (target.Result() == S_OK) const sim::Resource opened(device, target);
}

class ResourceVersionsTest : public testing::TestWithParam<ddi::DdiVersion> {};

TEST_P(ResourceVersionsTest, EveryKindIsCreatedAndDestroyed) {
    const sim::Machine machine;
    for (const bool sharesAddresses : {false, true}) {
        sim::Runtime runtime;
        {
            const sim::Adapter adapter(runtime,
                                       sharesAddresses ? sim::FrontEnd().ShareAddresses() : sim::FrontEnd());
            const sim::Device device(adapter, GetParam());
            ASSERT_EQ(device.Result(), S_OK);
            MakeOneOfEach(device);
            EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::IsEmpty());
        }
        sim::ExpectClean(runtime);
        EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
    }
}

INSTANTIATE_TEST_SUITE_P(, ResourceVersionsTest, testing::Values(Oldest, Middle, sim::Device::Newest));

TEST(ResourceFailureTest, NothingIsLeftWhenAnythingFails) {
    const sim::Machine machine;
    const auto scenario = [](sim::Runtime& runtime) {
        {
            const sim::Adapter adapter(runtime);
            const sim::Device device(adapter);
            if (device.Result() == S_OK) MakeOneOfEach(device);
        }
        EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
    };
    sim::ForEachFailingCall(scenario);
    sim::ForEachFailingAllocation(scenario);
}

TEST_F(ResourceTest, FailuresOfTheLayoutModuleLeaveNothing) {
    const auto make = [&] {
        const int before = layouts.alive.layouts;
        MakeOneOfEach(*device);
        EXPECT_EQ(layouts.alive.layouts, before);
        EXPECT_EQ(layouts.alive.ranges, 0);
    };
    for (const auto how :
         {sim::MemoryLayoutControl::Failure::Answer, sim::MemoryLayoutControl::Failure::Throw}) {
        u32 call = 0;
        do {
            SCOPED_TRACE(++call);
            layouts.FailCall(call, how);
            make();
        } while (layouts.callsToFailure == 0 && !HasFailure());
        EXPECT_GT(call, 20u);
        layouts.FailCall(0);
        Errors();
    }
}

TEST_F(ResourceTest, GpuAndProcessorSeeTheSameBytes) {
    const sim::Resource buffer(*device, DescribeBuffer(MiB), sim::UploadMemory);
    u8* memory = static_cast<u8*>(buffer.Map());
    ASSERT_NE(memory, nullptr);
    memory[12345] = 42;
    EXPECT_EQ(Reach(buffer.GpuAddress() + 12345), 42);
    EXPECT_EQ(buffer.Map(), memory);
    EXPECT_EQ(runtime.CallCount("Lock"), 1u) << "a heap stays mapped";
    EXPECT_EQ(DriverDevice().mappedHeaps.FindAllocationByGpuAddress(buffer.GpuAddress() + 12345).data(),
              memory + 12345);
    EXPECT_EQ(DriverDevice().mappedHeaps.FindAllocationByGpuAddress(buffer.GpuAddress() + MiB).data(),
              nullptr);

    const sim::Resource placed(*device, DescribeTexture(Format::R8_UNORM, 64, 64), buffer, 65536);
    EXPECT_EQ(placed.GpuAddress(), buffer.GpuAddress() + 65536);
    EXPECT_EQ(device->Call(slot::CheckResourceAllocationHandle, placed.Handle()), 0u);
    EXPECT_TRUE(DriverObject(placed).IsCpuVisible());
}

TEST_F(ResourceTest, MappedHeapsAreNotRememberedUnderD3D9On12) {
    DriverDevice().adapter.profile.Identity.D3D9On12Loaded = true;
    device.emplace(*adapter);
    const sim::Resource buffer(*device, DescribeBuffer(MiB), sim::UploadMemory);
    ASSERT_NE(buffer.Map(), nullptr);
    EXPECT_EQ(DriverDevice().mappedHeaps.FindAllocationByGpuAddress(buffer.GpuAddress()).data(), nullptr);
}

TEST_F(ResourceTest, HeapsAreDescribedByTheirProcessorAccess) {
    const struct {
        u32 cpuPageProperty, flags;
        u32 thirdWord;
    } cases[] = {{0, 0, 0x1080000}, {1, 0, 0x80000}, {2, 0, 0x80004}, {2, 0x10, 0x1080000}};
    layouts.records = true;
    for (const auto& [property, flags, thirdWord] : cases) {
        const sim::Resource heap(*device, {.size = MiB, .cpuPageProperty = property, .flags = flags},
                                 sim::Resource::HeapOnly{});
        const siblings::SkmLayoutDescription& described = layouts.log.descriptions.back();
        EXPECT_THAT((std::array{described.flags0, described.flags1, described.flags2, described.flags3}),
                    testing::ElementsAre(0x40000, 0x10, thirdWord, 0));
    }
}

TEST_F(ResourceTest, RefusedMemoryIsRequestedOnceMore) {
    runtime.Fail("Allocate", 1, E_INVALIDARG);
    const sim::Resource committed(*device, DescribeBuffer(MiB));
    runtime.Fail("Allocate", 1, E_INVALIDARG);
    const sim::Resource heap(*device, {.size = MiB, .memoryPool = 1}, sim::Resource::HeapOnly{});
    for (const sim::Resource* made : {&committed, &heap}) {
        ASSERT_EQ(made->Result(), S_OK);
        const u32 allocation = ObjectFromHandle<Heap>(made->Heap()).Allocation();
        std::lock_guard lock(runtime.kernel.mutex);
        const auto& sent = runtime.kernel.FindAllocation(allocation).privateData;
        EXPECT_NE(
            base::Load<siblings::SkmResourceInfo>(sent.data()).flags2 & siblings::SkmFlags2::RefusedOnce, 0u);
    }
}

TEST_F(ResourceTest, WhatCannotBeOpenedLeavesBothHandlesEmpty) {
    const sim::Resource made(*device, DescribeBuffer(MiB));
    layouts.FailCall(1);
    const sim::Resource opened(*device, made);
    EXPECT_EQ(opened.Result(), E_OUTOFMEMORY);
    EXPECT_EQ(opened.Handle()->object, nullptr);
    EXPECT_EQ(opened.Heap()->object, nullptr);
}

TEST_F(ResourceTest, AnotherDeviceOpensTheSameResource) {
    const sim::Device other(*adapter);
    ddi::ResourceDescription description =
        DescribeTexture(Format::R8G8B8A8_UNORM, 300, 200, ResourceFlags::RenderTarget);
    description.mipCount = 3;
    description.depthOrArraySize = 6;
    const sim::Resource made(*device, description);
    const sim::Resource opened(other, made);
    ASSERT_EQ(opened.Result(), S_OK);

    const ResourceShape& shape = DriverObject(opened).Shape();
    EXPECT_EQ(shape.dimension, ddi::ResourceDimension::Texture2D);
    EXPECT_EQ(shape.width, 300u);
    EXPECT_EQ(shape.height, 200u);
    EXPECT_EQ(shape.depthOrArraySize, 6u);
    EXPECT_EQ(shape.mipCount, 3u);
    EXPECT_EQ(shape.format, Format::R8G8B8A8_UNORM);
    EXPECT_EQ(shape.sampleCount, 1u);
    EXPECT_EQ(opened.AllocationInfo().size, made.AllocationInfo().size);
    EXPECT_EQ(opened.AllocationInfo().layout, made.AllocationInfo().layout);
    EXPECT_EQ(DriverObject(opened).Layout().pitch, DriverObject(made).Layout().pitch);
    EXPECT_FALSE(DriverObject(opened).IsCpuVisible());

    Reach(made.GpuAddress() + 5000) = 42;
    EXPECT_EQ(Reach(opened.GpuAddress() + 5000), 42);
}

TEST_F(ResourceTest, OpenedResourcesHaveTheirDimension) {
    using enum ddi::ResourceDimension;
    for (const ddi::ResourceDimension dimension : {Texture1D, Texture3D}) {
        ddi::ResourceDescription description = DescribeTexture(Format::R32_FLOAT, 64, 1);
        description.dimension = dimension;
        description.depthOrArraySize = 5;
        const sim::Resource made(*device, description), opened(*device, made);
        EXPECT_EQ(DriverObject(opened).Shape().dimension, dimension);
        EXPECT_EQ(DriverObject(opened).Shape().depthOrArraySize, 5u);
    }
}

TEST_F(ResourceTest, OpenedObjectsGetTheirPrivateMemory) {
    const auto sizesFor = [&](const ddi::OpenHeapAndResourceArguments* arguments) {
        const ddi::HeapAndResourceSizes sizes =
            device->Call(slot::CalcPrivateOpenedHeapAndResourceSizes, arguments, 0);
        return std::array{sizes.heap, sizes.resource};
    };
    const ddi::OpenHeapAndResourceArguments arguments{};
    EXPECT_THAT(sizesFor(&arguments), testing::ElementsAre(144, 1632));
    EXPECT_THAT(sizesFor(nullptr), testing::ElementsAre(0, 0));
    EXPECT_EQ(sim::Video().calls[slot::CalcPrivateOpenedHeapAndResourceSizes.number], 2);
}

TEST_F(ResourceTest, OpenedFormatsAreTheFirstOfTheirLayout) {
    constexpr Format DriverPrivate{133};
    const std::pair<Format, Format> cases[] = {{Format::R8G8B8A8_UINT, Format::R8G8B8A8_TYPELESS},
                                               {Format::R32G32B32A32_UINT, Format::R32G32B32A32_TYPELESS},
                                               {DriverPrivate, DriverPrivate}};
    for (const auto& [format, found] : cases) {
        const sim::Resource made(*device, DescribeTexture(format, 64, 64));
        EXPECT_EQ(DriverObject(sim::Resource(*device, made)).Shape().format, found);
    }
}

// The runtime rounds the size of the heap up.
TEST_F(ResourceTest, AnOpenedAllocationHasItsCompressionAfterTheSurface) {
    const auto description = DescribeTexture(Format::R8G8B8A8_UINT, 300, 200, ResourceFlags::RenderTarget);
    const sim::Resource made(*device, description, {.size = 5 * 65536, .memoryPool = 1});
    std::lock_guard lock(runtime.kernel.mutex);
    const auto& allocation = runtime.kernel.FindAllocation(DriverObject(made).Allocation());
    const auto record = base::Load<siblings::SkmResourceInfo>(allocation.privateData.data());
    EXPECT_EQ(allocation.size, 5u * 65536);
    EXPECT_EQ(GetAuxSurfaceOffset(record, AuxInside::Compression), DriverObject(made).Compression().offset);
}

TEST_F(ResourceTest, ProtectedResourcesLieInProtectedMemory) {
    DriverDevice().adapter.video.entries.TranslateProtectedSession = [](u64 session) {
        return static_cast<u32>(session + 1);
    };
    layouts.records = true;
    ddi::CastableResourceDescription description{
        DescribeTexture(Format::NV12, 64, 64, ResourceFlags::ContentProtection)};
    const ddi::HeapDescription memory{.size = MiB, .memoryPool = 1};
    const sim::PrivateMemory heap, resource;
    ASSERT_EQ(device->Call(slot::CreateHeapAndResource, &memory, heap.Handle(), runtime.NewHandle(),
                           &description, nullptr, u64{4}, resource.Handle()),
              S_OK);
    EXPECT_EQ(layouts.log.descriptions.back().video, 5u);
    device->Call(slot::DestroyHeapAndResource, heap.Handle(), resource.Handle());
}

TEST_F(ResourceTest, AuxiliarySurfacesLieInTheMemoryOfTheirResource) {
    const struct {
        ddi::ResourceDescription description;
        u32 auxiliaries;
    } cases[] = {
        {DescribeTexture(Format::R8G8B8A8_UINT, 300, 200, ResourceFlags::RenderTarget),
         AuxMask::FastClear | AuxMask::Lossless | AuxMask::InsideMain | AuxMask::ClearColor},
        {DescribeSwizzled(Format::R8G8B8A8_UINT, ResourceFlags::RenderTarget),
         AuxMask::FastClear | AuxMask::ClearColor},
        {DescribeTexture(Format::D24_UNORM_S8_UINT, 300, 200, ResourceFlags::DepthStencil),
         AuxMask::HierarchicalDepth | AuxMask::Stencil},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        // The runtime may pass a size that holds no more than the main surface.
        const sim::Resource made(*device, test.description, {.size = 4096, .memoryPool = 1});
        ASSERT_EQ(made.Result(), S_OK);
        const Resource& resource = DriverObject(made);
        EXPECT_EQ(resource.Auxiliaries(), test.auxiliaries);
        EXPECT_EQ(resource.AuxStateAddress() != 0, resource.HasAuxiliary(AuxMask::ClearColor));
        for (u32 i = 0; i < AuxSurface::Count; ++i) {
            const ResourceAllocation& surface = resource.Auxiliary(i);
            if (!surface) continue;
            EXPECT_GT(surface.size, 0u);
            Reach(surface.gpuAddress) = 1;
            Reach(surface.gpuAddress + surface.size - 1) = 1;
        }
        EXPECT_EQ(Reach(resource.GpuAddress()), 0) << "surfaces overlap";

        const sim::Resource buffer(*device, DescribeBuffer(4 * MiB));
        const sim::Resource placed(*device, test.description, buffer, 2 * MiB);
        const u64 moved = buffer.GpuAddress() + 2 * MiB - resource.GetHeap()->GpuAddress();
        for (u32 i = 0; i < AuxSurface::Count; ++i) {
            if (!resource.Auxiliary(i)) continue;
            EXPECT_EQ(DriverObject(placed).Auxiliary(i).gpuAddress, resource.Auxiliary(i).gpuAddress + moved)
                << i;
        }
    }
}

TEST_F(ResourceTest, PlacedResourcesKeepTheCompressionThatTheProfileAllows) {
    ApplicationProfile& profile = DriverDevice().adapter.profile;
    const sim::Resource buffer(*device, DescribeBuffer(4 * MiB));
    const auto auxiliariesOf = [&](const ddi::ResourceDescription& description) {
        return DriverObject(sim::Resource(*device, description, buffer, 0)).Auxiliaries();
    };
    const auto target = DescribeTexture(Format::R8G8B8A8_UINT, 64, 64, ResourceFlags::RenderTarget);
    auto multisampled = target;
    multisampled.sampleCount = 4;
    const u32 fastClear = AuxMask::FastClear | AuxMask::ClearColor | AuxMask::InsideMain;
    EXPECT_EQ(auxiliariesOf(target), fastClear | AuxMask::Lossless);
    profile.ResourceLayoutSwitch = true;
    EXPECT_EQ(auxiliariesOf(target), fastClear);
    EXPECT_EQ(auxiliariesOf(multisampled), 0u);
    EXPECT_EQ(auxiliariesOf(DescribeTexture(Format::D32_FLOAT, 64, 64, ResourceFlags::DepthStencil)),
              AuxMask::HierarchicalDepth);
}

struct UncompressedPlacementTest : ResourceTest {
    UncompressedPlacementTest() : ResourceTest(sim::FrontEnd().Without(sim::Switch::MetaCommands)) {}
};

// GPUs without meta-commands do not compress placed resources.
TEST_F(UncompressedPlacementTest, PlacedResourcesLoseAllCompression) {
    const sim::Resource buffer(*device, DescribeBuffer(4 * MiB));
    const int before = layouts.alive.layouts;
    const sim::Resource placed(*device, DescribeSwizzled(Format::R8G8B8A8_UINT, ResourceFlags::RenderTarget),
                               buffer, 0);
    EXPECT_EQ(DriverObject(placed).Auxiliaries(), 0u);
    EXPECT_EQ(DriverObject(placed).AuxStateAddress(), 0u);
    EXPECT_EQ(layouts.alive.layouts, before + 1)
        << "those of the compression and the clear color are released";
}

TEST_F(ResourceTest, PlanesOfTheStandardSwizzleHaveRangesOfTheirOwn) {
    layouts.switches.largePages = true;
    runtime.kernel.isPagingSlow = true;
    ddi::ResourceDescription description = DescribeSwizzled(Format::P010);
    description.width = 2048;
    description.height = 1024 + 64;
    const sim::Resource made(*device, description);
    ASSERT_EQ(made.Result(), S_OK);
    const Resource& resource = DriverObject(made);
    ASSERT_EQ(resource.ExtraPlaneCount(), 1u);
    EXPECT_EQ(layouts.alive.ranges, 2);
    const u64 heap = resource.GetHeap()->GpuAddress();
    EXPECT_NE(resource.GpuAddress(), heap);
    Reach(resource.GpuAddress()) = 1;
    Reach(resource.ExtraPlane(0).gpuAddress) = 2;
    EXPECT_EQ(Reach(heap), 1);

    ddi::SubresourceInfo info{};
    device->Call(slot::CheckSubresourceInfo, made.Handle(), 1u, &info);
    EXPECT_EQ(Reach(heap + info.offset), 2);
    EXPECT_EQ(info.rowPitch, resource.ExtraPlane(0).layout->pitch);
}

TEST_F(ResourceTest, ReservedResourcesHaveAddressesWithoutMemory) {
    ddi::ResourceDescription description =
        DescribeTexture(Format::R8G8B8A8_UNORM, 1024, 1024, ResourceFlags::RenderTarget);
    description.sampleCount = 4;
    description.layout = TextureLayout::Standard64K;
    const sim::Resource made(*device, description, sim::Resource::Reserved{});
    EXPECT_EQ(made.Description().layout, TextureLayout::Undefined64K);
    EXPECT_NE(made.GpuAddress(), 0u);
    EXPECT_NE(DriverObject(made).Compression().gpuAddress, 0u);
    EXPECT_EQ(layouts.alive.ranges, 2);
    EXPECT_EQ(runtime.CallCount("Allocate"), 0u);
}

TEST_F(ResourceTest, ImagesForTheScreenAreMappedByTheLayoutModule) {
    layouts.records = true;
    {
        const sim::Resource image(
            *device, DescribeTexture(Format::B8G8R8A8_UNORM, 64, 64, ResourceFlags::RenderTarget),
            ScreenMemory);
        ASSERT_EQ(layouts.log.mappings.size(), 1u);
        EXPECT_EQ(DriverObject(image).Auxiliaries(), 0u);
        Reach(image.GpuAddress()) = 1;
    }
    ASSERT_EQ(layouts.log.unmappings.size(), 1u);
    EXPECT_EQ(layouts.log.unmappings[0].size, 64u * 64 * 4) << "the image, not its heap";
}

TEST_F(ResourceTest, ClearValuesFollowTheFormat) {
    const auto clearValueOf = [&](Format format, u32 flags, const ddi::ClearValue* given) {
        return DriverObject(
                   sim::Resource(*device, DescribeTexture(format, 64, 64, flags), sim::GpuMemory, given))
            .ClearValue();
    };
    const ddi::ClearValue red{Format::R8G8B8A8_UNORM, {1, 0, 0, 1}};
    EXPECT_EQ(clearValueOf(red.format, ResourceFlags::RenderTarget, &red).channels[0], 1.0f);
    EXPECT_EQ(clearValueOf(red.format, ResourceFlags::RenderTarget, nullptr).format, Format::Unknown);
    const ddi::ClearValue depth = clearValueOf(Format::D32_FLOAT, ResourceFlags::DepthStencil, nullptr);
    EXPECT_EQ(depth.format, Format::D32_FLOAT);
    EXPECT_EQ(depth.channels[0], 1.0f);
}

TEST_F(ResourceTest, TheViewStateDescribesTheLayout) {
    ddi::ResourceDescription description =
        DescribeTexture(Format::D24_UNORM_S8_UINT, 300, 200, ResourceFlags::DepthStencil);
    description.sampleCount = 4;
    const sim::Resource made(*device, description);
    const Resource& resource = DriverObject(made);
    using S = SurfaceStateDescriptor;
    S view = resource.ViewState();
    EXPECT_EQ(view.Get(S::Format), GpuFormat::None);
    for (const auto ofTheView : {S::Type, S::ChannelSelects}) EXPECT_EQ(view.Get(ofTheView), 0u);
    EXPECT_EQ(view.Get(S::Width), 299u);
    EXPECT_EQ(view.Get(S::Height), 199u);
    EXPECT_EQ(view.Get(S::Pitch), resource.Layout().pitch - 1);
    EXPECT_EQ(view.Get(S::TileMode), 3u);
    EXPECT_EQ(view.Get(S::SampleCount), 2u);
    EXPECT_EQ(view.Get(S::SamplePalette), 2u);
    EXPECT_EQ(view.Get(S::Address), base::CanonicalAddress(resource.GpuAddress()));
    EXPECT_EQ(view.dwords[S::AuxMode.dword], 0u);
    EXPECT_EQ(resource.StencilViewState().Get(S::Address),
              base::CanonicalAddress(resource.Stencil().gpuAddress));

    resource.AttachAuxiliary(view, S::AuxiliaryMode::HierarchicalDepth);
    EXPECT_EQ(view.Get(S::AuxMode), 3u);
    EXPECT_EQ(view.Get(S::AuxAddress), base::CanonicalAddress(resource.HierarchicalDepth().gpuAddress));
    EXPECT_NE(view.Get(S::AuxArrayPitch), 0u);
}

struct DirectTilesTest : ResourceTest {
    DirectTilesTest() : ResourceTest(sim::FrontEnd().With(sim::Switch::TileUpdatesInBatches)) {}
};

TEST_F(DirectTilesTest, TheKernelModeDriverReservesAddressesItself) {
    std::vector<u32> kinds;
    runtime.escape = [&](void* data, u32 size) {
        EXPECT_EQ(size, sizeof(siblings::SkmMappingOperation));
        auto& operation = *static_cast<siblings::SkmMappingOperation*>(data);
        kinds.push_back(operation.kind);
        operation.range.layout->mappedAddress = 0x1234000;
        return S_OK;
    };
    {
        const sim::Resource tiles(*device, DescribeTexture(Format::R8_UNORM, 512, 512),
                                  sim::Resource::Reserved{});
        EXPECT_EQ(tiles.GpuAddress(), 0x1234000u);
    }
    EXPECT_THAT(kinds, testing::ElementsAre(siblings::SkmMappingOperation::ReserveRange,
                                            siblings::SkmMappingOperation::ReleaseRange));
}

struct RestrictedCompressionTest : ResourceTest {
    RestrictedCompressionTest()
        : ResourceTest(
              sim::FrontEnd().With(sim::Switch::RestrictsCompression).With(sim::Switch::CompressionFeature)) {
    }
};

// A clear color in place of the compression would need room that was not reported to the runtime.
TEST_F(RestrictedCompressionTest, ViewsWithOtherChannelsLeaveATextureWithoutCompression) {
    const struct {
        Format own;
        std::vector<Format> casts;
        u32 auxiliaries;
    } cases[] = {
        {Format::R16G16_UNORM, {}, AuxMask::Lossless | AuxMask::InsideMain},
        {Format::R16G16_UNORM, {Format::R16G16_SINT}, AuxMask::Lossless | AuxMask::InsideMain},
        {Format::R16G16_UNORM, {Format::R16G16_SINT, Format::R32_UINT}, 0},
        {Format::R8G8B8A8_UINT, {Format::R8G8B8A8_UNORM}, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const sim::Resource made(*device, DescribeTexture(test.own, 64, 64, ResourceFlags::RenderTarget),
                                 sim::GpuMemory, nullptr, test.casts);
        EXPECT_EQ(DriverObject(made).Auxiliaries(), test.auxiliaries);
    }
}

// A placed texture gets a clear color in place of lossless compression. A tiny one may also grow when it
// becomes single-sampled.
TEST_F(RestrictedCompressionTest, PlacedNeighborsNeverOverlap) {
    DriverDevice().adapter.profile.ResourceLayoutSwitch = true;
    DriverDevice().passes.antiAliases = true;
    DriverDevice().passes.replacesMultisampling = true;
    const sim::Resource buffer(*device, DescribeBuffer(16 * MiB));
    for (const u32 samples : {1, 2}) {
        for (const auto& [width, height] : {std::pair(512u, 200u), {1, 1}, {16, 16}}) {
            ddi::CastableResourceDescription description{
                DescribeTexture(Format::R16G16B16A16_UINT, width, height, ResourceFlags::RenderTarget)};
            description.sampleCount = samples;
            ddi::ResourceAllocationInfo info;
            device->Call(slot::CheckResourceAllocationInfo, &description, 0, 0, 1, &info);
            const sim::Resource placed(*device, description, buffer, 0);
            EXPECT_GE(info.size + info.auxiliarySize, DriverObject(placed).Size())
                << width << ", samples " << samples;
        }
    }
}

struct VisibleHeapsTest : ResourceTest {
    VisibleHeapsTest()
        : ResourceTest(sim::FrontEnd().Without(sim::Switch::Interface20).With(sim::Switch::EarlyInterface)) {}
};

TEST_F(VisibleHeapsTest, AuxiliarySurfacesAreClearedByTheProcessor) {
    const sim::Resource plain(*device, DescribeTexture(Format::R8_UNORM, 64, 64));
    EXPECT_EQ(runtime.CallCount("Lock"), 0u);
    const sim::Resource depth(*device,
                              DescribeTexture(Format::D32_FLOAT, 64, 64, ResourceFlags::DepthStencil));
    EXPECT_EQ(runtime.CallCount("Lock"), 1u);
    EXPECT_EQ(runtime.CallCount("Unlock"), 1u);
    EXPECT_NE(depth.Map(), nullptr);
}

TEST_F(VisibleHeapsTest, NothingButAuxiliarySurfacesIsCleared) {
    constexpr u8 Garbage = 0xEE;
    runtime.kernel.freshMemory = Garbage;
    for (const auto& description :
         {DescribeTexture(Format::D24_UNORM_S8_UINT, 70, 70, ResourceFlags::DepthStencil),
          DescribeTexture(Format::R8G8B8A8_UNORM, 70, 70, ResourceFlags::RenderTarget),
          DescribeSwizzled(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget)}) {
        const sim::Resource made(*device, description);
        const Resource& resource = DriverObject(made);
        ASSERT_NE(resource.Auxiliaries(), 0u);
        std::vector<bool> isAuxiliary(resource.Size());
        for (u32 i = 0; i < AuxSurface::Count; ++i) {
            const ResourceAllocation& surface = resource.Auxiliary(i);
            std::fill_n(isAuxiliary.begin() + surface.offset, surface.size, true);
        }
        for (u64 i = 0; i < isAuxiliary.size(); ++i) {
            const u8 byte = runtime.kernel.Load<u8>(resource.GetHeap()->GpuAddress() + i);
            ASSERT_EQ(byte, isAuxiliary[i] ? 0 : Garbage)
                << "at byte " << i << ", format " << static_cast<u32>(description.format);
        }
    }
}

// --- Destruction ---

TEST_F(ResourceTest, DestructionGoesOnAfterAFailureAndReportsIt) {
    for (const char* callback : {"Deallocate", "FreeGpuAddress"}) {
        SCOPED_TRACE(callback);
        sim::Video().Reset();
        sim::Resource made(*device, DescribeSwizzled(Format::R8G8B8A8_UNORM));
        runtime.Fail(callback, 1, E_FAIL);
        made.Destroy();
        EXPECT_THAT(Errors(), testing::ElementsAre(E_FAIL));
        EXPECT_EQ(made.Handle()->object, nullptr);
        EXPECT_EQ(layouts.alive.ranges, 0);
    }
}

// --- Post-processing passes, and forced sample counts ---

class PassesTest : public ResourceTest {
  protected:
    PassesTest() : passes(DriverDevice().passes) {
        passes.antiAliases = true;
        passes.sharpens = true;
    }
    u32 CreatedSampleCount(u32 sampleCount) const {
        ddi::ResourceDescription description =
            DescribeTexture(Format::R8G8B8A8_UNORM, 64, 64, ResourceFlags::RenderTarget);
        description.sampleCount = sampleCount;
        return DriverObject(sim::Resource(*device, description)).Shape().sampleCount;
    }
    PassSwitches& passes;
};

TEST_F(PassesTest, ImagesGetRoomForTheObjectsOfThePasses) {
    const auto sizes = [&](const ddi::HeapDescription* heap, const ddi::ResourceDescription& description) {
        const ddi::CastableResourceDescription whole{description};
        return device->Call(slot::CalcPrivateHeapAndResourceSizes, heap, &whole, 0);
    };
    ddi::ResourceDescription image =
        DescribeTexture(Format::B8G8R8A8_UNORM, 64, 64, ResourceFlags::RenderTarget);
    EXPECT_EQ(sizes(&ScreenMemory, image).heap, 24u);
    EXPECT_EQ(sizes(&ScreenMemory, image).resource, 24u + 384 + 240);
    EXPECT_EQ(sizes(nullptr, image).resource, 24u);
    EXPECT_EQ(sizes(&sim::GpuMemory, image).resource, 24u);

    // D3D9On12 is loaded after the adapter was opened.
    platform::control::SetSimulatedModules({"C:\\Windows\\d3d9on12.dll"});
    device.emplace(*adapter);
    PassSwitches& underLayer = DriverDevice().passes;
    underLayer.antiAliases = true;
    underLayer.sharpens = true;
    EXPECT_EQ(sizes(&sim::GpuMemory, image).resource, 24u + 384 + 240);
    image.sampleCount = 4;
    EXPECT_EQ(sizes(&sim::GpuMemory, image).resource, 24u);
    underLayer.replacesMultisampling = true;
    EXPECT_EQ(sizes(&sim::GpuMemory, image).resource, 24u + 384);
}

TEST_F(PassesTest, MultisampledResourcesDisableThePasses) {
    EXPECT_EQ(CreatedSampleCount(1), 1u);
    EXPECT_TRUE(passes.antiAliases && passes.sharpens);
    EXPECT_EQ(CreatedSampleCount(4), 4u);
    EXPECT_FALSE(passes.antiAliases || passes.sharpens);
}

TEST_F(PassesTest, AntiAliasingCanReplaceMultisampling) {
    passes.replacesMultisampling = true;
    EXPECT_EQ(CreatedSampleCount(4), 1u);
    EXPECT_TRUE(passes.antiAliases);
    EXPECT_FALSE(passes.sharpens);
}

TEST(ForcedSampleCountTest, TheControlPanelDecidesForMultisampledResources) {
    const struct {
        u32 forced, asked, made;
    } cases[] = {{0, 4, 4}, {8, 4, 8}, {8, 1, 1}, {2, 4, 2}, {1, 4, 1}, {3, 4, 4}};
    const sim::Machine machine;
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        sim::ForceSampleCount(test.forced);
        sim::Runtime runtime;
        const sim::Adapter adapter(runtime);
        const sim::Device device(adapter);
        ddi::ResourceDescription description =
            DescribeTexture(Format::R8G8B8A8_UNORM, 300, 200, ResourceFlags::RenderTarget);
        description.sampleCount = test.asked;
        const sim::Resource made(device, description);
        const auto& resource = ObjectFromHandle<Resource>(made.Handle());
        EXPECT_EQ(resource.Shape().sampleCount, test.made);
        EXPECT_GE(made.AllocationInfo().size + made.AllocationInfo().auxiliarySize, resource.Size());
    }
}

}  // namespace
}  // namespace BRIVO

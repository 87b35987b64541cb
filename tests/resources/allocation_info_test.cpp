#include <gtest/gtest.h>

#include "core/adapter.h"
#include "core/device.h"
#include "gpu/surface_formats.h"
#include "resources/resource_layouts.h"
#include "sim/device.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace BRIVO {
namespace {

using ddi::Format;
using ddi::ResourceAllocationInfo;
using ddi::ResourceDescription;
using ddi::ResourceDimension;
using ddi::ResourceFlags;
using ddi::TextureLayout;

// Asks through the device's table how much memory resources will need.
class AllocationInfoTest : public sim::SimulatorTest {
  protected:
    AllocationInfoTest() { control.records = true; }
    ~AllocationInfoTest() override { EXPECT_EQ(control.alive.layouts, layoutsOfDevice); }

    ResourceAllocationInfo Check(const ResourceDescription& description, u32 optimization = 0,
                                 u32 restriction = 0) {
        control.log = {};
        ResourceAllocationInfo info;
        std::memset(&info, 0xCD, sizeof info);
        const ddi::CastableResourceDescription whole{description};
        device.Call(slot::CheckResourceAllocationInfo, &whole, optimization, restriction, 1, &info);
        return info;
    }
    const std::vector<siblings::SkmLayoutDescription>& Described() const { return control.log.descriptions; }

    sim::MemoryLayoutControl& control = sim::MemoryLayout();
    const sim::Adapter adapter{runtime};
    const sim::Device device{adapter};
    const int layoutsOfDevice = control.alive.layouts;
};

ResourceDescription Texture(Format format, u32 flags, u32 width = 1920, u32 height = 1080) {
    ResourceDescription texture = sim::DescribeTexture(format, width, height, flags);
    texture.sampleQuality = 0xFFFFFFFF;
    return texture;
}

TEST_F(AllocationInfoTest, ARenderTargetCarriesItsCompression) {
    const ResourceAllocationInfo info = Check(Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget));
    ASSERT_EQ(Described().size(), 1u);
    const siblings::SkmLayoutDescription& main = Described()[0];
    EXPECT_EQ(main.resourceType, 2u);
    EXPECT_EQ(main.format, 126u);
    EXPECT_EQ(main.flags0, 0x801002u);
    EXPECT_EQ(main.flags1, 0x24u);
    EXPECT_EQ(main.flags2, 0x1200004u);
    EXPECT_EQ(main.flags3, 0x1C00000u);
    EXPECT_EQ(main.samplePattern, 1u);
    EXPECT_EQ(main.word88, 0x80u);
    EXPECT_EQ(main.legacyFormat, 32u);
    EXPECT_EQ(info.size, 7680u * 1088 + 256 * 160 + 4096);
    EXPECT_EQ(info.auxiliarySize, 0u);
    EXPECT_EQ(info.alignment, 4096u);
    EXPECT_EQ(info.headerAlignment, 1u);
    EXPECT_EQ(info.auxiliaryAlignment, 4096u);
    EXPECT_EQ(info.layout, TextureLayout::TiledY);
    EXPECT_THAT(info.swizzleTransitions, testing::Each(0xFF));
}

TEST_F(AllocationInfoTest, InTheStandardSwizzleCompressionHasItsOwnSurfaces) {
    ResourceDescription description = Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget);
    description.layout = TextureLayout::Standard64K;
    const ResourceAllocationInfo info = Check(description);
    ASSERT_EQ(Described().size(), 3u);
    EXPECT_EQ(Described()[0].flags2, 0x5200004u);
    EXPECT_EQ(Described()[0].flags3, 0x1C00280u);
    EXPECT_EQ(Described()[1].usage, 29u);
    EXPECT_EQ(Described()[1].format, 328u);
    EXPECT_EQ(Described()[2].resourceType, 6u);
    EXPECT_EQ(Described()[2].width, 32u);
    EXPECT_EQ(info.layout, TextureLayout::Standard64K);
    EXPECT_EQ(info.size, 7680u * 1152);
    EXPECT_EQ(info.alignment, 65536u);
    EXPECT_GT(info.auxiliarySize, 0u);
    EXPECT_THAT(info.swizzleTransitions, testing::Each(0));
}

TEST_F(AllocationInfoTest, PlanesOfTheStandardSwizzleAreSurfaces) {
    ResourceDescription description = Texture(Format::P010, 0, 256, 256);
    description.layout = TextureLayout::Standard64K;
    EXPECT_EQ(Check(description).size, 2u * 65536 + 65536);
    ASSERT_EQ(Described().size(), 2u);
    EXPECT_EQ(Described()[0].format, 326u);
    EXPECT_EQ(Described()[1].format, 328u);
    EXPECT_EQ(Described()[1].width, 128u);
    EXPECT_EQ(Described()[1].height, 128u);
}

TEST_F(AllocationInfoTest, AuxiliarySurfacesDependOnTheResource) {
    const auto usages = [this](const ResourceDescription& description) {
        Check(description);
        std::vector<u32> found;
        for (const auto& surface : Described()) found.push_back(surface.usage);
        return found;
    };
    ResourceDescription description = Texture(Format::D32_FLOAT_S8X24_UINT, ResourceFlags::DepthStencil);
    EXPECT_THAT(usages(description), testing::ElementsAre(0, 43, 54));
    EXPECT_EQ(Described()[0].format, 328u);
    EXPECT_THAT(usages(Texture(Format::D32_FLOAT, ResourceFlags::DepthStencil)), testing::ElementsAre(0, 43));

    description = Texture(Format::R16G16B16A16_FLOAT, ResourceFlags::RenderTarget);
    description.sampleCount = 4;
    EXPECT_THAT(usages(description), testing::ElementsAre(0, 29));
    EXPECT_EQ(Described()[1].format, 330u);
    EXPECT_EQ(Described()[0].flags0 & siblings::SkmFlags0::Compression, 0u);

    description.flags |= ResourceFlags::CrossAdapter;
    EXPECT_THAT(usages(description), testing::ElementsAre(241));
    EXPECT_EQ(Check(description).auxiliaryAlignment, 1u);
}

TEST_F(AllocationInfoTest, TheChosenLayoutIsReported) {
    const struct {
        ResourceDimension dimension;
        Format format;
        u32 layout, optimization, reported;
    } cases[] = {
        {ResourceDimension::Buffer, Format::Unknown, 1, 0, TextureLayout::RowMajor},
        {ResourceDimension::Texture1D, Format::R8_UNORM, 0, 0, TextureLayout::RowMajor},
        {ResourceDimension::Texture2D, Format::R8_UNORM, 0, 0, TextureLayout::TiledY},
        {ResourceDimension::Texture2D, Format::R8_UNORM, 0, 4, TextureLayout::TiledX},
        {ResourceDimension::Texture2D, Format::R8_UNORM, 257, 0, TextureLayout::TiledX},
        {ResourceDimension::Texture2D, Format::R32G32B32_FLOAT, 0, 0, TextureLayout::RowMajor},
        {ResourceDimension::Texture2D, Format::R8_UNORM, 2, 0, 259},
        {ResourceDimension::Texture2D, Format::R8G8B8A8_UNORM, 2, 0, 260},
        {ResourceDimension::Texture2D, Format::BC7_UNORM, 2, 0, 261},
        {ResourceDimension::Texture3D, Format::R16_FLOAT, 2, 0, 262},
        {ResourceDimension::Texture3D, Format::R32_FLOAT, 2, 0, 263},
        {ResourceDimension::Texture3D, Format::R32G32_FLOAT, 2, 0, 264},
        {ResourceDimension::Texture2D, Format::R8_UNORM, 265, 0, 265},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message()
                     << u32(test.dimension) << " " << u32(test.format) << " " << test.layout);
        ResourceDescription description = Texture(test.format, 0, 64, 1);
        description.dimension = test.dimension;
        description.layout = test.layout;
        EXPECT_EQ(Check(description, test.optimization).layout, test.reported);
    }
}

TEST_F(AllocationInfoTest, AlignmentsDoNotExceedTheCallersRestriction) {
    ResourceDescription description = Texture(Format::D24_UNORM_S8_UINT, ResourceFlags::DepthStencil);
    description.layout = TextureLayout::Undefined64K;
    EXPECT_EQ(Check(description).alignment, 65536u);
    EXPECT_EQ(Check(description, 0, 4096).alignment, 4096u);
    EXPECT_EQ(Check(description, 0, 1024).auxiliaryAlignment, 1024u);
}

TEST_F(AllocationInfoTest, ImagesForTheScreenGetEnoughRoomForTheirCreation) {
    constexpr u32 ForDisplay = 4;
    const Device& driverDevice = ObjectFromHandle<Device>(device.Handle());
    const ResourceDescription description = Texture(Format::B8G8R8A8_UNORM, 0, 1024, 1);
    const LayoutOptions creation{.isKept = true, .isPresentable = true};
    const u64 taken =
        LayOut(driverDevice.memory.Layouts(), RequestLayout(driverDevice, description, creation)).info.size;
    EXPECT_GE(Check(description, ForDisplay).size, taken);

    // Asking for a displayable image only removes the fast clears.
    ResourceDescription tiled = Texture(Format::R8G8B8A8_UINT, ResourceFlags::RenderTarget);
    tiled.layout = TextureLayout::TiledY;
    EXPECT_EQ(RequestLayout(driverDevice, tiled, {.isPresentable = true}).auxMask,
              AuxMask::Lossless | AuxMask::InsideMain);
}

TEST(LayoutRequestTest, SomeGpusRoundTheHeightOfMarkedTiledSurfaces) {
    constexpr u32 Marked = siblings::SkmFlags0::RoundsHeightTo32;
    const auto heightOf = [](sim::FrontEnd frontEnd, u32 flags0, u32 tiling) {
        siblings::SkmLayoutDescription description{.flags0 = flags0, .flags3 = tiling, .height = 33};
        RoundSurfaceFieldTo32(DecodeHardwareSwitches(frontEnd.Block()), description);
        return description.height;
    };
    const sim::FrontEnd rounding = sim::FrontEnd().With(sim::Switch::RoundsTiledHeights);
    EXPECT_EQ(heightOf(rounding, Marked, siblings::SkmTiling::Y), 64u);
    EXPECT_EQ(heightOf(rounding, Marked, siblings::SkmTiling::X), 33u);
    EXPECT_EQ(heightOf(rounding, 0, siblings::SkmTiling::Y), 33u);
    EXPECT_EQ(heightOf({}, Marked, siblings::SkmTiling::Y), 33u);
}

TEST(LayoutRequestTest, FootprintsAreLinearAndHaveNoOtherSurfaces) {
    const auto words = [](const LayoutRequest& request) {
        const siblings::SkmLayoutDescription& main = request.main;
        EXPECT_EQ(request.planeCount | request.auxMask, 0u);
        return std::array{main.resourceType, main.format, main.flags0,      main.flags1,
                          main.flags2,       main.flags3, main.legacyFormat};
    };
    using testing::ElementsAre;
    EXPECT_THAT(words(RequestLinearBytes(100, 1)), ElementsAre(6, 325, 0x840000, 4, 0x280000, 0x800000, 0));
    EXPECT_THAT(words(RequestLinearImage(Format::R8G8B8A8_UNORM, 128, 128)),
                ElementsAre(2, 126, 0x800000, 4, 0x280000, 0x800000, 32));
    EXPECT_EQ(RequestLinearImage(Format::D32_FLOAT_S8X24_UINT, 128, 128).main.format, 328u);
}

TEST_F(AllocationInfoTest, FailuresAreReportedAndLeaveTheRecordEmpty) {
    EXPECT_EQ(Check(Texture(Format::NV11, 0)).size, 0u);
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::IsEmpty())
        << "a missing layout is no error";

    ResourceDescription description = Texture(Format::D24_UNORM_S8_UINT, ResourceFlags::DepthStencil);
    description.dimension = ResourceDimension{6};
    EXPECT_EQ(Check(description).size, 0u);
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::ElementsAre(E_INVALIDARG));

    description.dimension = ResourceDimension::Texture2D;
    for (u32 surface = 2; surface <= 3; ++surface) {
        control.FailCall(surface);
        EXPECT_EQ(Check(description).size, 0u);
        EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::ElementsAre(E_OUTOFMEMORY));
        EXPECT_EQ(control.alive.layouts, layoutsOfDevice);
    }
    control.FailCall(1, sim::MemoryLayoutControl::Failure::Throw);
    Check(description);
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::ElementsAre(E_FAIL));
}

TEST_F(AllocationInfoTest, TheOldestInterfacesHaveARecordOfTheirOwn) {
    const sim::Device older(adapter, ddi::DdiVersion::Of(ddi::Interface10, 5));
    const ResourceDescription description = Texture(Format::D24_UNORM_S8_UINT, ResourceFlags::DepthStencil);
    const ResourceAllocationInfo info = Check(description);
    ddi::ResourceAllocationInfoV1 v1;
    older.Call(slot::OlderCheckResourceAllocationInfo, &description, 0, 0, 1, &v1);
    EXPECT_EQ(v1.size, info.size);
    EXPECT_EQ(v1.auxiliarySize, info.auxiliarySize);
    EXPECT_EQ(v1.alignment, info.alignment);
    EXPECT_EQ(v1.auxiliaryAlignment, info.auxiliaryAlignment);
    EXPECT_EQ(v1.layout, info.layout);
    EXPECT_THAT(v1.swizzleTransitions1To4, testing::Each(0xFF));
}

TEST_F(AllocationInfoTest, TheUsageOfAResourceDecidesItsAuxiliaries) {
    using M = AuxMask;
    constexpr u32 CompressedInside = M::FastClear | M::Lossless | M::InsideMain | M::ClearColor;
    constexpr u32 Target = ResourceFlags::RenderTarget;
    constexpr u32 Depth = ResourceFlags::DepthStencil;
    constexpr LayoutOptions Kept{.isKept = true};
    constexpr LayoutOptions Reserved{.isKept = true, .isReserved = true};
    constexpr LayoutOptions Uncompressed{.isKept = true, .allowsCompression = false};
    const struct {
        Format format;
        u32 flags, samples;
        LayoutOptions options;
        u32 mask;
    } cases[] = {
        {Format::R8G8B8A8_UINT, Target, 1, Kept, CompressedInside},
        {Format::R8G8B8A8_UNORM, Target, 1, Kept, CompressedInside & ~M::Lossless},
        {Format::R8G8B8A8_UINT, ResourceFlags::ShaderResource, 1, Kept, M::Lossless | M::InsideMain},
        {Format::R8G8B8A8_UINT, Target | ResourceFlags::UnorderedAccess, 1, Kept,
         CompressedInside & ~M::Lossless},
        {Format::R8G8B8A8_UINT, Target | ResourceFlags::SimultaneousAccess, 1, Kept, 0},
        {Format::R8G8B8A8_UINT, Target | ResourceFlags::ContentProtection, 1, Kept, 0},
        {Format::R8G8B8A8_UINT, Target, 1, {.isKept = true, .isPresentable = true}, 0},
        {Format::R8G8B8A8_UINT, Target, 1, {.isKept = true, .isProtected = true, .protection = 5}, 0},
        {Format::R8G8B8A8_UINT, Target, 1, Reserved, 0},
        {Format::R8G8B8A8_UINT, Target, 8, Kept, M::MultisampleControl},
        {Format::R8G8B8A8_UINT, Target, 8, Reserved, 0},
        {Format::R8G8B8A8_UINT, Target, 1, Uncompressed, 0},
        {Format::R8G8B8A8_UINT, Target, 4, Uncompressed, 0},
        {Format::D24_UNORM_S8_UINT, Depth, 1, Uncompressed, M::HierarchicalDepth | M::Stencil},
        {Format::R8G8B8A8_UINT, Target, 4, Reserved, M::MultisampleControl},
        {Format::D24_UNORM_S8_UINT, Depth, 1, Reserved, M::HierarchicalDepth | M::Stencil},
        {Format::D24_UNORM_S8_UINT, Depth, 4, {.isKept = true, .allowsAuxiliaries = false}, M::Stencil},
    };
    const Device& driverDevice = ObjectFromHandle<Device>(device.Handle());
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        ResourceDescription description = Texture(test.format, test.flags);
        description.sampleCount = test.samples;
        EXPECT_EQ(RequestLayout(driverDevice, description, test.options).auxMask, test.mask);
    }
}

TEST_F(AllocationInfoTest, ApplicationProfilesRemoveAuxiliaries) {
    Device& driverDevice = ObjectFromHandle<Device>(device.Handle());
    ApplicationProfile& profile = driverDevice.adapter.profile;
    const auto maskOf = [&](const ResourceDescription& description) {
        return RequestLayout(driverDevice, description, {}).auxMask;
    };
    constexpr Format Excluded[] = {Format::D32_FLOAT};
    profile.DepthFormats = Excluded;
    profile.DepthFormatSwitch = true;
    EXPECT_EQ(maskOf(Texture(Format::D32_FLOAT, ResourceFlags::DepthStencil)), 0u);
    EXPECT_EQ(maskOf(Texture(Format::D16_UNORM, ResourceFlags::DepthStencil)), AuxMask::HierarchicalDepth);

    ResourceDescription target = Texture(Format::R8G8B8A8_UINT, ResourceFlags::RenderTarget);
    HandleRecord buffer{};
    target.placementBuffer = &buffer;
    EXPECT_NE(maskOf(target) & AuxMask::Lossless, 0u);
    profile.ResourceLayoutSwitch = true;
    EXPECT_EQ(maskOf(target) & AuxMask::Lossless, 0u);

    target.flags |= ResourceFlags::UnorderedAccess;
    target.depthOrArraySize = 2;
    EXPECT_NE(maskOf(target) & AuxMask::FastClear, 0u);
    profile.ArrayLayoutSwitch = true;
    EXPECT_EQ(maskOf(target), 0u);
}

// Covers every dimension, sample count, plane and auxiliary surface, with several sets of layout options.
TEST_F(AllocationInfoTest, ACreationFitsIntoTheReportedSize) {
    control.records = false;
    Device& driverDevice = ObjectFromHandle<Device>(device.Handle());
    siblings::SkmClient& client = driverDevice.memory.Layouts();
    const auto expectRoom = [&](const ResourceDescription& description, const LayoutOptions& options) {
        const ResourceLayouts reported = LayOut(client, RequestLayout(driverDevice, description, {}));
        const ResourceLayouts kept = LayOut(client, RequestLayout(driverDevice, description, options));
        ASSERT_EQ(!reported.main, !kept.main);
        if (!kept.main) return;
        u64 end = kept.info.size;
        for (u32 surface = 0; surface < AuxSurface::Count; ++surface) {
            const siblings::OwnedLayout& layout = kept.auxiliaries[surface];
            if (!layout) continue;
            EXPECT_GE(kept.auxOffsets[surface], end);
            EXPECT_EQ(kept.auxOffsets[surface] % layout->alignment, 0u);
            end = kept.auxOffsets[surface] + siblings::GetAllocationSize(*layout);
        }
        // Reserved resources have no memory of their own.
        EXPECT_TRUE(options.isReserved || reported.info.size + reported.info.auxiliarySize >= end) << end;
    };
    const LayoutOptions ways[] = {{.isKept = true},
                                  {.isKept = true, .isReserved = true},
                                  {.isKept = true, .allowsAuxiliaries = false},
                                  {.isKept = true, .isProtected = true, .protection = 5}};
    constexpr u32 Flags[] = {0, ResourceFlags::RenderTarget, ResourceFlags::DepthStencil,
                             ResourceFlags::RenderTarget | ResourceFlags::CrossAdapter,
                             ResourceFlags::RenderTarget | ResourceFlags::VideoEncodeReference};
    for (u32 format = 1; format <= u32(Format::B4G4R4A4_UNORM); ++format) {
        for (u32 dimension = u32(ResourceDimension::Buffer); dimension <= u32(ResourceDimension::Texture3D);
             ++dimension) {
            for (const u32 layout : {0, 1, 2, 3, 257}) {
                for (const u32 samples : {1, 2, 4, 8, 16}) {
                    for (const u32 flags : Flags) {
                        if (samples > 1 && ResourceDimension{dimension} != ResourceDimension::Texture2D)
                            continue;
                        ResourceDescription description = Texture(Format{format}, flags, 300, 200);
                        description.dimension = ResourceDimension{dimension};
                        description.layout = layout;
                        description.sampleCount = samples;
                        description.depthOrArraySize = 3;
                        description.mipCount = samples == 1 ? 8 : 1;
                        for (const LayoutOptions& way : ways) expectRoom(description, way);
                        if (!HasFailure()) continue;
                        FAIL() << format << ", dimension " << dimension << ", layout " << layout << ", "
                               << samples << " samples, flags " << flags;
                    }
                }
            }
        }
    }
}

}  // namespace
}  // namespace BRIVO

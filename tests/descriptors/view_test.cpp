#include "ddi/format.h"
#include "descriptors/target_descriptors.h"
#include "sim/gpu/field_names.h"
#include "sim/resource.h"
#include "tests/descriptors/descriptor_test.h"

namespace {

using BRIVO::SurfaceStateDescriptor;
using ddi::Format;
using ddi::ResourceDescription;
using ddi::ResourceFlags;
using ddi::TextureLayout;
using ddi::ViewDimension;
using sim::Differences;
using testing::ElementsAre;
using testing::IsEmpty;
using Words = std::array<u32, 16>;

constexpr Words Nothing = {0xE31D4000, 0, 0, 0, 0, 0, 0, 0x09770000};
constexpr u32 InOrder = 0x1688;  // the component mapping of most views
constexpr ddi::ClearValue Clear{Format::Unknown, {1.5f, 2, 300, 4}};

// The expected surface state. Its addresses are relative to that of the resource.
struct Expected {
    std::array<u32, 8> dwords;
    u64 address = 0;
    std::optional<u64> auxiliary = {};
    std::array<u32, 4> clearValue = {};

    Words At(u64 base) const {
        Words words{};
        std::ranges::copy(dwords, words.begin());
        base::Store<u64>(words.data(), 8 * 4, base::CanonicalAddress(base + address));
        if (auxiliary) base::Store<u64>(words.data(), 10 * 4, base::CanonicalAddress(base + *auxiliary));
        std::ranges::copy(clearValue, words.begin() + 12);
        return words;
    }
};

template <class View>
struct ViewCase {
    const char* what;
    ResourceDescription resource;
    View view;
    Expected expected;
    bool isReserved = false;
    ddi::HeapDescription heap = sim::GpuMemory;
};

ResourceDescription Texture(Format format, u32 flags = 0, u32 layout = TextureLayout::Unknown) {
    ResourceDescription description = sim::DescribeTexture(format, 256, 128);
    description.flags = flags;  // without the default flags, as flags decide how a view is cached
    description.layout = layout;
    return description;
}
ResourceDescription Array(ResourceDescription texture, u16 size, u16 mips) {
    texture.depthOrArraySize = size;
    texture.mipCount = mips;
    return texture;
}
ResourceDescription Multisampled(ResourceDescription texture) {
    texture.sampleCount = 4;
    return texture;
}
ResourceDescription Texture3D(Format format, u32 flags = 0) {
    ResourceDescription description = Array(Texture(format, flags), 16, 2);
    description.dimension = ddi::ResourceDimension::Texture3D;
    return description;
}
ResourceDescription Texture1D(Format format, u32 flags = 0) {
    ResourceDescription description = sim::DescribeTexture(format, 256, 1, flags);
    description.dimension = ddi::ResourceDimension::Texture1D;
    return description;
}

struct ViewTest : sim::DescriptorTest {
    // The expected dwords are those of GPUs with the older tiling.
    explicit ViewTest(const sim::FrontEnd& frontEnd = sim::FrontEnd().Without(sim::Switch::NewerTiling))
        : DescriptorTest(frontEnd) {}

    template <class View>
    Words Describe(slot::ViewSlot<View> slot, const View& view) {
        std::array<u32, 48> descriptor;  // large enough for every kind of view
        descriptor.fill(0xDEADBEEF);
        device->Call(slot, &view, reinterpret_cast<u64>(&descriptor));
        return base::Load<Words>(descriptor.data());
    }
    template <class View>
    void Check(slot::ViewSlot<View> slot, std::span<const ViewCase<View>> cases) {
        for (const ViewCase<View>& each : cases) {
            SCOPED_TRACE(each.what);
            const auto resource =
                each.isReserved
                    ? std::make_unique<sim::Resource>(*device, each.resource, sim::Resource::Reserved())
                    : std::make_unique<sim::Resource>(*device, each.resource, each.heap, &Clear);
            ASSERT_EQ(resource->Result(), S_OK);
            View view = each.view;
            view.resource = resource->Handle();
            const Words words = Describe(slot, view), expected = each.expected.At(resource->GpuAddress());
            EXPECT_EQ(Differences<SurfaceStateDescriptor>(words, expected), "");
        }
        EXPECT_THAT(Errors(), IsEmpty());
    }
};

// --- Shader resource views ---

using Srv = ddi::ShaderResourceViewDescription;
using SrvCase = ViewCase<Srv>;

Srv Texture2DSrv(Format format, decltype(Srv::texture2D) range = {.mipCount = 1, .arraySize = 1},
                 u32 mapping = InOrder) {
    return {.format = format,
            .dimension = ViewDimension::Texture2D,
            .componentMapping = mapping,
            .texture2D = range};
}
Srv BufferSrv(Format format, decltype(Srv::buffer) range) {
    return {
        .format = format, .dimension = ViewDimension::Buffer, .componentMapping = InOrder, .buffer = range};
}

TEST_F(ViewTest, ShaderResourceViewsOfTexturesAreEncoded) {
    const SrvCase cases[] = {
        {"tiled",
         Texture(Format::R8G8B8A8_UNORM),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331DB000, 0x28000020, 0x007F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
        {"slices 2 to 4, mips 1 and 2, no finer than 1, alpha first",
         Array(Texture(Format::R8G8B8A8_TYPELESS), 6, 3),
         Texture2DSrv(Format::R8G8B8A8_UNORM_SRGB, {1, 2, 2, 3, 0, 1.0f}, 3 | 0 << 3 | 5 << 6 | 4 << 9),
         {{0x3321B000, 0x28000038, 0x7F00FF, 0x4003FF, 0x80100, 0x11, 0, 0xF080100}}},
        {"linear",
         Texture(Format::R8G8B8A8_UNORM, 0, TextureLayout::RowMajor),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331D8000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
        {"tiles of 64 KiB",
         Array(Texture(Format::R8G8B8A8_UNORM, 0, TextureLayout::Undefined64K), 1, 9),
         Texture2DSrv(Format::R8G8B8A8_UNORM, {0, 0, 9, 1}),
         {{0x331D7000, 0x28000060, 0x7F00FF, 0x3FF, 0, 0x208, 0, 0x09770000}}},
        {"standard swizzle",
         Array(Texture(Format::R8G8B8A8_UNORM, 0, TextureLayout::Standard64K), 1, 9),
         Texture2DSrv(Format::R8G8B8A8_UNORM, {0, 0, 9, 1}),
         {{0x331D7000, 0x28000060, 0x7F00FF, 0x3FF, 0, 0x208, 0, 0x09770000}}},
        {"multisampled",
         Multisampled(Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget)),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331DB000, 0x28000020, 0x7F00FF, 0x3FF, 0x12, 0, 0x200039, 0x09770000},
          0,
          0x80000,
          {0x3FC00000, 0x40000000, 0x43960000, 0x40800000}}},
        {"compressed",
         Texture(Format::R8G8B8A8_UINT, ResourceFlags::RenderTarget),
         Texture2DSrv(Format::R8G8B8A8_UINT),
         {{0x332DB000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0, 0x40005, 0x09770000},
          0,
          0x20000,
          {1, 2, 0x12C, 4}}},
        {"fast clears alone",
         Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331DB000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
        {"depth",
         Texture(Format::R24G8_TYPELESS, ResourceFlags::DepthStencil),
         Texture2DSrv(Format::R24_UNORM_X8_TYPELESS),
         {{0x3365B000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0, 0x80003, 0x09770000},
          0,
          0x20000,
          {0x3FC00000, 0, 0, 0}}},
        {"stencil",
         Texture(Format::R24G8_TYPELESS, ResourceFlags::DepthStencil),
         Texture2DSrv(Format::X24_TYPELESS_G8_UINT),
         {{0x350E0000, 0x28000020, 0x7F00FF, 0xFF, 0x40, 0, 0, 0x1370000}, 0x21000}},
        {"depth of 32 bits",
         Texture(Format::R32G8X24_TYPELESS, ResourceFlags::DepthStencil),
         Texture2DSrv(Format::R32_FLOAT_X8X24_TYPELESS),
         {{0x3361B000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0, 0x80003, 0x09770000},
          0,
          0x20000,
          {0x3FC00000, 0, 0, 0}}},
        {"multisampled depth",
         Multisampled(Texture(Format::R24G8_TYPELESS, ResourceFlags::DepthStencil)),
         Texture2DSrv(Format::R24_UNORM_X8_TYPELESS),
         {{0x3365B000, 0x28000040, 0x7F00FF, 0x7FF, 0x52, 0, 0, 0x09770000}}},
        {"luma",
         Texture(Format::NV12),
         Texture2DSrv(Format::R8_UNORM),
         {{0x35013000, 0x28000020, 0x7F00FF, 0xFF, 0, 0, 0, 0x09770000}}},
        {"chroma",
         Texture(Format::NV12),
         Texture2DSrv(Format::R8G8_UNORM, {0, 0, 1, 1, 1}),
         {{0x34193000, 0x28000020, 0x3F007F, 0xFF, 0, 0, 0, 0x09770000}, 0x8000}},
        {"chroma in the standard swizzle: wider tiles, and small enough for their mip tail",
         Texture(Format::NV12, 0, TextureLayout::Standard64K),
         Texture2DSrv(Format::R8G8_UNORM, {0, 0, 1, 1, 1}),
         {{0x34197000, 0x28000000, 0x3F007F, 0x1FF, 0, 0, 0, 0x09770000}, 0x20000}},
        {"luma of two slices: the chroma lies between them",
         Array(Texture(Format::NV12), 2, 1),
         Texture2DSrv(Format::R8_UNORM, {0, 0, 1, 2}),
         {{0x35013000, 0x28000040, 0x7F00FF, 0x2000FF, 0x80, 0, 0, 0x09770000}}},
        {"pairs of texels",
         Texture(Format::YUY2),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331DB000, 0x28000020, 0x7F007F, 0x1FF, 0, 0, 0, 0x09770000}}},
        {"cubes",
         Array(Texture(Format::R8G8B8A8_UNORM), 18, 2),
         {.format = Format::R8G8B8A8_UNORM,
          .dimension = ViewDimension::TextureCube,
          .componentMapping = InOrder,
          .cube = {0, 2, 6, 2, 20.0f}},
         {{0x731DB03F, 0x28000030, 0x7F00FF, 0x2003FF, 0x180080, 1, 0, 0x9770E00}}},
        {"volume",
         Texture3D(Format::R8_UNORM),
         {.format = Format::R8_UNORM,
          .dimension = ViewDimension::Texture3D,
          .componentMapping = InOrder,
          .texture3D = {0, 2}},
         {{0x45013000, 0x28000030, 0x7F00FF, 0x1E000FF, 0x780, 1, 0, 0x09770000}}},
        {"line",
         Texture1D(Format::R32_FLOAT),
         {.format = Format::R32_FLOAT,
          .dimension = ViewDimension::Texture1D,
          .componentMapping = InOrder,
          .texture1D = {0, 0, 1, 1}},
         {{0x13618000, 0x28000040, 0xFF, 0, 0, 0, 0, 0x09770000}}},
        {"reserved",
         Texture(Format::R8G8B8A8_UNORM, 0, TextureLayout::Undefined64K),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331D7000, 0x28000020, 0x7F00FF, 0x3FF, 0, 0xF00, 0, 0x09770000}},
         true},
        {"image for the display",
         Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331DB000, 0xC000020, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}},
         false,
         {.memoryPool = 1, .flags = ddi::HeapDescription::Primary}},
        {"image that is also drawn to",
         Texture(Format::B8G8R8A8_UNORM, ResourceFlags::RenderTarget | ResourceFlags::ShaderResource),
         Texture2DSrv(Format::B8G8R8A8_UNORM),
         {{0x3301B000, 0x4E000020, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
    };
    Check<Srv>(slot::CreateShaderResourceView, cases);
}

TEST_F(ViewTest, AnotherDeviceFindsTheSamplesOfADepthBuffer) {
    const sim::Device other(*adapter);
    const sim::Resource made(*device, Multisampled(Texture(Format::D32_FLOAT, ResourceFlags::DepthStencil)));
    const sim::Resource opened(other, made);
    const auto describe = [this](const sim::Resource& texture) {
        Srv view = Texture2DSrv(Format::R32_FLOAT);
        view.resource = texture.Handle();
        Words words = Describe(slot::CreateShaderResourceView, view);
        words[8] = words[9] = 0;  // each device has an address of its own
        return words;
    };
    EXPECT_EQ(Differences<SurfaceStateDescriptor>(describe(opened), describe(made)), "");
}

TEST_F(ViewTest, ShaderResourceViewsOfBuffersAreEncoded) {
    const ResourceDescription buffer = sim::DescribeBuffer(0x10000);
    const SrvCase cases[] = {
        {"typed",
         buffer,
         BufferSrv(Format::R16G16B16A16_FLOAT, {10, 0x1234, 0, 0}),
         {{0x82114000, 0x28000000, 0x240033, 7, 0, 0, 0, 0x09770000}, 0x50}},
        {"raw",
         buffer,
         BufferSrv(Format::R32_TYPELESS, {16, 1000, 0, 1}),
         {{0x87FD4000, 0x28000000, 0x1F001F, 0, 0, 0, 0, 0x09770000}, 0x40}},
        {"structured",
         buffer,
         BufferSrv(Format::Unknown, {3, 100, 48, 0}),
         {{0x87FD4000, 0x28000000, 0x25003F, 0, 0, 0, 0, 0x09770000}, 0x90}},
        {"alpha first",
         buffer,
         {.format = Format::R8G8B8A8_UNORM,
          .dimension = ViewDimension::Buffer,
          .componentMapping = 3 | 0 << 3 | 5 << 6 | 4 << 9,
          .buffer = {0, 100}},
         {{0x831D4000, 0x28000000, 0x63, 3, 0, 0, 0, 0xF080000}}},
    };
    Check<Srv>(slot::CreateShaderResourceView, cases);
}

// --- Unordered access views ---

using Uav = ddi::UnorderedAccessViewDescription;
using UavCase = ViewCase<Uav>;

Uav TextureUav(ViewDimension dimension, Format format, const ddi::TextureTarget& target) {
    return {.format = format, .dimension = dimension, .texture = target};
}

TEST_F(ViewTest, UnorderedAccessViewsAreEncoded) {
    constexpr u32 Writable = ResourceFlags::UnorderedAccess;
    const ResourceDescription buffer = sim::DescribeBuffer(0x10000, Writable);
    const auto range = [](Format format, decltype(Uav::buffer) ofBuffer) {
        return Uav{.format = format, .dimension = ViewDimension::Buffer, .buffer = ofBuffer};
    };
    const UavCase cases[] = {
        {"texture",
         Array(Texture(Format::R8G8B8A8_UINT, Writable), 6, 3),
         TextureUav(ViewDimension::Texture2D, Format::R8G8B8A8_UINT, {2, 1, 4}),
         {{0x332DB000, 0x2E000038, 0x7F00FF, 0x6003FF, 0x40180, 0x20, 0, 0x09770000}}},
        {"tiles of 64 KiB",
         Array(Texture(Format::R8G8B8A8_UINT, Writable, TextureLayout::Undefined64K), 1, 9),
         TextureUav(ViewDimension::Texture2D, Format::R32_UINT, {0, 0, 1}),
         {{0x335D7000, 0x2E000060, 0x7F00FF, 0x3FF, 0, 0x200, 0, 0x09770000}}},
        {"line",
         Texture1D(Format::R32_FLOAT, Writable),
         TextureUav(ViewDimension::Texture1D, Format::R32_FLOAT, {0, 0, 1}),
         {{0x13618000, 0x2E000040, 0xFF, 0, 0, 0, 0, 0x09770000}}},
        {"part of a volume",
         Texture3D(Format::R32_FLOAT, Writable),
         TextureUav(ViewDimension::Texture3D, Format::R32_FLOAT, {1, 2, 3}),
         {{0x4361B000, 0x2E000030, 0x7F00FF, 0x1E003FF, 0x80100, 0x10, 0, 0x09770000}}},
        {"rest of a volume",
         Texture3D(Format::R32_FLOAT, Writable),
         TextureUav(ViewDimension::Texture3D, Format::R32_FLOAT, {1, 2, ~0u}),
         {{0x4361B000, 0x2E000030, 0x7F00FF, 0x1E003FF, 0x80280, 0x10, 0, 0x09770000}}},
        {"luma",
         Texture(Format::NV12, Writable),
         TextureUav(ViewDimension::Texture2D, Format::R8_UINT, {0, 0, 1, 0}),
         {{0x350D3000, 0x2E000020, 0x7F00FF, 0xFF, 0, 0, 0, 0x09770000}}},
        {"chroma",
         Texture(Format::NV12, Writable),
         TextureUav(ViewDimension::Texture2D, Format::R8G8_UINT, {0, 0, 1, 1}),
         {{0x34253000, 0x2E000020, 0x3F007F, 0xFF, 0, 0, 0, 0x09770000}, 0x8000}},
        {"reserved",
         Texture(Format::R8G8B8A8_UINT, Writable, TextureLayout::Undefined64K),
         TextureUav(ViewDimension::Texture2D, Format::R8G8B8A8_UINT, {0, 0, 1}),
         {{0x332D7000, 0x32000020, 0x7F00FF, 0x3FF, 0, 0xF00, 0, 0x09770000}},
         true},
        {"typed",
         buffer,
         range(Format::R32_UINT, {nullptr, 10, 100}),
         {{0x835D4000, 0x2E000000, 0x63, 3, 0, 0, 0, 0x09770000}, 0x28}},
        {"typed without elements",
         buffer,
         range(Format::R32_UINT, {nullptr, 10, 0}),
         {{0x835D4000, 0x2E000000, 0, 3, 0, 0, 0, 0x09770000}, 0x28}},
        {"raw",
         buffer,
         range(Format::R32_TYPELESS, {nullptr, 16, 1000, 0, 0, 1}),
         {{0x87FD4000, 0x2E000000, 0x1F001F, 0, 0, 0, 0, 0x09770000}, 0x40}},
        {"structured",
         buffer,
         range(Format::Unknown, {nullptr, 3, 100, 48}),
         {{0x87FD4000, 0x2E000000, 0x25003F, 0, 0, 0, 0, 0x09770000}, 0x90}},
    };
    Check<Uav>(slot::CreateUnorderedAccessView, cases);
}

TEST_F(ViewTest, CountersArePartOfTheViewsOfTheirBuffers) {
    const sim::Resource buffer(*device, sim::DescribeBuffer(0x1000)),
        counter(*device, sim::DescribeBuffer(0x3000));
    const Uav view{.resource = buffer.Handle(),
                   .dimension = ViewDimension::Buffer,
                   .buffer = {counter.Handle(), 0, 10, 16, 0x2000}};
    const Words words = Describe(slot::CreateUnorderedAccessView, view);
    EXPECT_EQ(words[SurfaceStateDescriptor::AuxMode.dword], SurfaceStateDescriptor::AuxiliaryMode::Counter);
    EXPECT_EQ(base::Load<u64>(words.data(), 40), counter.GpuAddress() + 0x2000);
}

// --- Render target views ---

using Rtv = ddi::RenderTargetViewDescription;

using RtvCase = ViewCase<Rtv>;

Rtv TextureRtv(ViewDimension dimension, Format format, const ddi::TextureTarget& target) {
    return {.format = format, .dimension = dimension, .texture = target};
}

TEST_F(ViewTest, RenderTargetViewsAreEncoded) {
    constexpr u32 Drawable = ResourceFlags::RenderTarget;
    const RtvCase cases[] = {
        {"texture",
         Array(Texture(Format::R8G8B8A8_UNORM, Drawable), 6, 3),
         TextureRtv(ViewDimension::Texture2D, Format::R8G8B8A8_UNORM, {2, 1, 4}),
         {{0x331DB000, 0x2C000038, 0x7F00FF, 0x6003FF, 0x40180, 2, 0x70001, 0x09770000},
          0,
          0x150000,
          {0x3FC00000, 0x40000000, 0x43960000, 0x40800000}}},
        {"multisampled",
         Multisampled(Texture(Format::R8G8B8A8_UNORM, Drawable)),
         TextureRtv(ViewDimension::Texture2D, Format::R8G8B8A8_UNORM, {0, 0, 1}),
         {{0x331DB000, 0x2C000020, 0x7F00FF, 0x3FF, 0x12, 0, 0x200039, 0x09770000},
          0,
          0x80000,
          {0x3FC00000, 0x40000000, 0x43960000, 0x40800000}}},
        {"compressed",
         Texture(Format::R8G8B8A8_SINT, Drawable),
         TextureRtv(ViewDimension::Texture2D, Format::R8G8B8A8_SINT, {0, 0, 1}),
         {{0x3329B000, 0x2C000020, 0x7F00FF, 0x3FF, 0, 0, 0x40005, 0x09770000},
          0,
          0x20000,
          {1, 2, 0x12C, 4}}},
        {"line in tiles of 64 KiB",
         Texture1D(Format::R32_FLOAT, Drawable),
         TextureRtv(ViewDimension::Texture1D, Format::R32_FLOAT, {0, 0, 1}),
         {{0x13618000, 0x4E000040, 0xFF, 0, 0, 0, 0, 0x09770000}}},
        {"volume",
         Texture3D(Format::R16_FLOAT, Drawable),
         TextureRtv(ViewDimension::Texture3D, Format::R16_FLOAT, {1, 2, 3}),
         {{0x54397000, 0x2C000030, 0x7F00FF, 0x1E001FF, 0x80100, 1, 0, 0x09770000}}},
        {"cube",
         Array(Texture(Format::R8G8B8A8_UNORM, Drawable), 6, 1),
         TextureRtv(ViewDimension::TextureCube, Format::R8G8B8A8_UNORM, {0, 0, 6}),
         {{0x731DB03F, 0x2C000020, 0x7F00FF, 0xA003FF, 0x280, 0, 0, 0x09770000}}},
        {"chroma",
         Texture(Format::NV12, Drawable),
         TextureRtv(ViewDimension::Texture2D, Format::R8G8_UNORM, {0, 0, 1, 1}),
         {{0x34193000, 0x2C000020, 0x3F007F, 0xFF, 0, 0, 0, 0x09770000}, 0x8000}},
        {"buffer",
         sim::DescribeBuffer(0x10000, Drawable),
         {.format = Format::R32_FLOAT, .dimension = ViewDimension::Buffer, .buffer = {10, 1000}},
         {{0x83614000, 0x4E000000, 0x70067, 3, 0, 0, 0, 0x09770000}, 0x28}},
    };
    Check<Rtv>(slot::CreateRenderTargetView, cases);
}

// The fields that follow the surface state. Clears and command lists use them.
TEST_F(ViewTest, RenderTargetsKnowTheirResource) {
    struct Case {
        const char* what;
        ResourceDescription resource;
        ddi::TextureTarget target;
        bool hasState, coversResource, hasFastClear;
    };
    const ResourceDescription array =
        Array(Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget), 6, 2);
    const Case cases[] = {
        {"all slices", array, {0, 0, 6}, true, true, true},
        {"all slices but the first", array, {0, 1, 5}, true, false, true},
        {"a volume to its end",
         Texture3D(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget),
         {0, 0, ~0u},
         false,
         true,
         false},
        {"another mip", array, {1, 0, 6}, true, false, true},
        {"linear",
         Texture(Format::R8G8B8A8_UNORM, ResourceFlags::RenderTarget, TextureLayout::RowMajor),
         {0, 0, 1},
         false,
         true,
         false},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        const sim::Resource resource(*device, each.resource);
        const bool isVolume = each.resource.dimension == ddi::ResourceDimension::Texture3D;
        Rtv view = TextureRtv(isVolume ? ViewDimension::Texture3D : ViewDimension::Texture2D,
                              Format::R8G8B8A8_UNORM, each.target);
        view.resource = resource.Handle();
        BRIVO::RenderTargetViewDescriptor descriptor;
        device->Call(slot::CreateRenderTargetView, &view, reinterpret_cast<u64>(&descriptor));
        EXPECT_EQ(descriptor.auxStateAddress != 0, each.hasState);
        EXPECT_EQ(descriptor.resource, resource.Handle()->object);
        EXPECT_EQ(descriptor.coversResource, each.coversResource);
        EXPECT_EQ(descriptor.fastClears == BRIVO::FastClears::ThroughView, each.hasFastClear);
    }
}

// --- Depth buffers ---

using Depth = ddi::DepthStencilViewDescription;
struct DepthCase {
    const char* what;
    ResourceDescription resource;
    Depth view;
    std::array<u32, 8> depth;  // addresses are relative to that of the resource
    std::array<u32, 5> stencil;
    std::array<u32, 5> hierarchicalDepth;
    bool coversResource = true;
};

TEST_F(ViewTest, DepthStencilViewsAreEncoded) {
    constexpr u32 DepthStencil = ResourceFlags::DepthStencil;
    const std::array<u32, 5> noStencil = {0x78060003};
    const DepthCase cases[] = {
        {"depth and stencil",
         Texture(Format::D24_UNORM_S8_UINT, DepthStencil),
         {nullptr, Format::D24_UNORM_S8_UINT, ViewDimension::Texture2D, 0, 0, 0, 1},
         {0x78050006, 0x384C03FF, 0, 0, 0x1FC0FF0, 0xA, 0, 0x20},
         {0x78060003, 0x8C0000FF, 0x21000, 0, 0x20},
         {0x78070003, 0x3800007F, 0x20000, 0, 8}},
        {"read only",
         Array(Texture(Format::D24_UNORM_S8_UINT, DepthStencil), 6, 3),
         {nullptr, Format::D24_UNORM_S8_UINT, ViewDimension::Texture2D, 3, 1, 2, 3},
         {0x78050006, 0x204C03FF, 0, 0, 0x1FC0FF1, 0x40080A, 0, 0x400038},
         {0x78060003, 0x8C0000FF, 0x15B000, 0, 0x38},
         {0x78070003, 0x3800007F, 0x150000, 0, 0xE},
         false},
        {"depth alone",
         Texture(Format::D32_FLOAT, DepthStencil),
         {nullptr, Format::D32_FLOAT, ViewDimension::Texture2D, 0, 0, 0, 1},
         {0x78050006, 0x304403FF, 0, 0, 0x1FC0FF0, 0xA, 0, 0x20},
         noStencil,
         {0x78070003, 0x3800007F, 0x20000, 0, 8}},
        {"cube of 16 bits",
         Array(Texture(Format::D16_UNORM, DepthStencil), 6, 1),
         {nullptr, Format::D16_UNORM, ViewDimension::TextureCube, 0, 0, 0, 6},
         {0x78050006, 0x705401FF, 0, 0, 0x1FC0FF0, 0xA0000A, 0, 0xA00020},
         noStencil,
         {0x78070003, 0x3800007F, 0x60000, 0, 8}},
        {"line",
         Texture1D(Format::D24_UNORM_S8_UINT, DepthStencil),
         {nullptr, Format::D24_UNORM_S8_UINT, ViewDimension::Texture1D, 0, 0, 0, 1},
         {0x78050006, 0x384C03FF, 0, 0, 0xFF0, 0xA, 0, 1},
         {0x78060003, 0x8C0000FF, 0x11000, 0, 2},
         {0x78070003, 0x3800007F, 0x10000, 0, 1}},
    };
    for (const DepthCase& each : cases) {
        SCOPED_TRACE(each.what);
        const sim::Resource resource(*device, each.resource, sim::GpuMemory, &Clear);
        Depth view = each.view;
        view.resource = resource.Handle();
        BRIVO::DepthStencilViewDescriptor descriptor;
        device->Call(slot::CreateDepthStencilView, &view, reinterpret_cast<u64>(&descriptor));
        const auto wordsOf = [&](const auto& command) {
            std::array<u32, sizeof command / 4> words = base::Load<decltype(words)>(&command);
            const u64 address = base::Load<u64>(words.data(), 8);
            if (address != 0) base::Store<u64>(words.data(), 8, address - resource.GpuAddress());
            return words;
        };
        EXPECT_EQ(Differences<BRIVO::CmdDepthBuffer>(wordsOf(descriptor.depth), each.depth), "");
        EXPECT_EQ(Differences<BRIVO::CmdStencilBuffer>(wordsOf(descriptor.stencil), each.stencil), "");
        EXPECT_EQ(Differences<BRIVO::CmdHierDepthBuffer>(wordsOf(descriptor.hierarchicalDepth),
                                                         each.hierarchicalDepth),
                  "");
        EXPECT_EQ(descriptor.coversResource, each.coversResource);
        EXPECT_EQ(descriptor.resource, resource.Handle()->object);
        EXPECT_EQ(descriptor.clearValue.channels[0], Clear.channels[0]);
        EXPECT_EQ(descriptor.sampleCount, 1u);
        if (view.dimension != ViewDimension::Texture1D) {
            EXPECT_EQ(descriptor.surface, Nothing);
        } else {
            const Expected stencil{{0x250D4000, 2, 0xFF, 0xFF, 0, 0, 0, 0x09770000}, 0x11000};
            EXPECT_EQ(
                Differences<SurfaceStateDescriptor>(descriptor.surface, stencil.At(resource.GpuAddress())),
                "");
        }
    }
}

TEST_F(ViewTest, DepthBuffersAreCachedAlikeInAnyMemory) {
    const auto cacheControlsOf = [&](u32 layout, const ddi::HeapDescription& heap) {
        const sim::Resource resource(
            *device, Texture(Format::D24_UNORM_S8_UINT, ResourceFlags::DepthStencil, layout), heap);
        const Depth view{resource.Handle(), Format::D24_UNORM_S8_UINT, ViewDimension::Texture2D, 0, 0, 0, 1};
        BRIVO::DepthStencilViewDescriptor descriptor;
        device->Call(slot::CreateDepthStencilView, &view, reinterpret_cast<u64>(&descriptor));
        return std::array{descriptor.depth.Get(BRIVO::CmdDepthBuffer::CacheControl),
                          descriptor.stencil.Get(BRIVO::CmdStencilBuffer::CacheControl),
                          descriptor.hierarchicalDepth.Get(BRIVO::CmdHierDepthBuffer::CacheControl)};
    };
    const auto usual = cacheControlsOf(TextureLayout::Unknown, sim::GpuMemory);
    EXPECT_EQ(cacheControlsOf(TextureLayout::TiledX, sim::GpuMemory), usual);
    EXPECT_EQ(
        cacheControlsOf(TextureLayout::Unknown, {.memoryPool = 1, .flags = ddi::HeapDescription::Primary}),
        usual);
}

TEST_F(ViewTest, ReservedTexturesHaveNoStencil) {
    const sim::Resource resource(
        *device, Texture(Format::R24G8_TYPELESS, ResourceFlags::DepthStencil, TextureLayout::Undefined64K),
        sim::Resource::Reserved());
    const Depth view{resource.Handle(), Format::D24_UNORM_S8_UINT, ViewDimension::Texture2D, 0, 0, 0, 1};
    BRIVO::DepthStencilViewDescriptor descriptor;
    device->Call(slot::CreateDepthStencilView, &view, reinterpret_cast<u64>(&descriptor));
    EXPECT_THAT(descriptor.stencil.dwords, ElementsAre(0x78060003, 0, 0, 0, 0));
    Srv stencil = Texture2DSrv(Format::X24_TYPELESS_G8_UINT);
    stencil.resource = resource.Handle();
    EXPECT_EQ(Describe(slot::CreateShaderResourceView, stencil), Nothing);
}

// --- Others ---

TEST_F(ViewTest, ConstantsAndAccelerationStructuresNeedNoResource) {
    const ddi::ConstantBufferViewDescription constants{0x1234'5678'9A00, 0x1100};
    EXPECT_EQ(Describe(slot::CreateConstantBufferView, constants),
              (Words{0x87FD4000, 0x26000000, 0x21007F, 0, 0, 0, 0, 0x09770000, 0x56789A00, 0x1234}));
    const Srv structure{.dimension = ViewDimension::AccelerationStructure,
                        .accelerationStructure = {0x8765'4321'0000}};
    EXPECT_EQ(Describe(slot::CreateShaderResourceView, structure),
              (Words{0x87FD4000, 0, 0, 0, 0, 0, 0, 0x09770000, 0x43210000, 0xFFFF8765}));
}

TEST_F(ViewTest, ACountOfAllReachesTheEndOfTheTexture) {
    constexpr u32 All = ~0u;
    constexpr Format Format = Format::R8G8B8A8_UNORM;
    const auto cubes = [](decltype(Srv::cube) range) {
        return Srv{.format = Format,
                   .dimension = ViewDimension::TextureCube,
                   .componentMapping = InOrder,
                   .cube = range};
    };
    const std::pair<Srv, Srv> cases[] = {
        {Texture2DSrv(Format, {1, 2, All, All}), Texture2DSrv(Format, {1, 2, 3, 10})},
        {Texture2DSrv(Format, {0, 11, All, 1}), Texture2DSrv(Format, {0, 11, 4, 1})},
        {cubes({3, All, 6, All}), cubes({3, 1, 6, 1})},
    };
    const sim::Resource texture(*device, Array(Texture(Format), 12, 4));
    for (auto [all, counted] : cases) {
        all.resource = counted.resource = texture.Handle();
        EXPECT_EQ(Differences<SurfaceStateDescriptor>(Describe(slot::CreateShaderResourceView, all),
                                                      Describe(slot::CreateShaderResourceView, counted)),
                  "");
    }
}

TEST_F(ViewTest, ViewsOfNothingAreNullSurfaces) {
    const sim::Resource buffer(*device, sim::DescribeBuffer(0x1000));
    const auto inBuffer = [&](auto view) {
        view.resource = buffer.Handle();
        return view;
    };
    EXPECT_EQ(Describe(slot::CreateShaderResourceView, Texture2DSrv(Format::R8G8B8A8_UNORM)), Nothing);
    EXPECT_EQ(Describe(slot::CreateShaderResourceView, inBuffer(BufferSrv(Format::R32_FLOAT, {}))), Nothing);
    EXPECT_EQ(Describe(slot::CreateShaderResourceView, inBuffer(BufferSrv(Format::R32_FLOAT, {.flags = 1}))),
              Nothing);
    EXPECT_EQ(Describe(slot::CreateConstantBufferView, ddi::ConstantBufferViewDescription{0, 256}), Nothing);
    EXPECT_EQ(Describe(slot::CreateConstantBufferView, ddi::ConstantBufferViewDescription{0x1000, 0}),
              Nothing);
    EXPECT_EQ(Describe(slot::CreateUnorderedAccessView,
                       TextureUav(ViewDimension::Texture2D, Format::R8G8B8A8_UNORM, {0, 0, 1})),
              Nothing);
    EXPECT_EQ(Describe(slot::CreateUnorderedAccessView,
                       inBuffer(Uav{.dimension = ViewDimension::Buffer, .buffer = {.stride = 4}})),
              Nothing);

    const std::array<u8, 18> zeros{};
    BRIVO::RenderTargetViewDescriptor target;
    const Rtv drawn = TextureRtv(ViewDimension::Texture2D, Format::R8G8B8A8_UNORM, {0, 0, 1});
    device->Call(slot::CreateRenderTargetView, &drawn, reinterpret_cast<u64>(&target));
    EXPECT_EQ(base::Load<Words>(&target), Nothing);
    EXPECT_EQ((base::Load<std::array<u8, 18>>(&target, sizeof(Words))), zeros);

    BRIVO::DepthStencilViewDescriptor depth{};
    const Depth view{.format = Format::D32_FLOAT, .dimension = ViewDimension::Texture2D, .arraySize = 1};
    device->Call(slot::CreateDepthStencilView, &view, reinterpret_cast<u64>(&depth));
    EXPECT_EQ(
        Differences<BRIVO::CmdDepthBuffer>(depth.depth.dwords, {{0x78050006, 0xE0040000, 0, 0, 0, 0, 0, 0}}),
        "");
    EXPECT_EQ(depth.surface, Nothing);
}

TEST_F(ViewTest, ViewsOfFeedbackMapsAreEncoded) {
    const sim::Resource feedback(*device,
                                 Array(Texture(Format::R8_UINT, ResourceFlags::UnorderedAccess), 2, 3));
    const BRIVO::HandleRecord* none = nullptr;
    const BRIVO::HandleRecord* handle = feedback.Handle();
    Words words{};
    device->Call(slot::CreateSamplerFeedbackUnorderedAccessView, none, handle, reinterpret_cast<u64>(&words));
    const Expected expected{{0x350D3000, 0x2E000038, 0x7F00FF, 0x2000FF, 0x80, 2, 0, 0x09770000}};
    EXPECT_EQ(Differences<SurfaceStateDescriptor>(words, expected.At(feedback.GpuAddress())), "");
    const BRIVO::HandleRecord empty{};
    device->Call(slot::CreateSamplerFeedbackUnorderedAccessView, none, &empty, reinterpret_cast<u64>(&words));
    EXPECT_EQ(words, Nothing);
    device->Call(slot::CreateSamplerFeedbackUnorderedAccessView, handle, none, reinterpret_cast<u64>(&words));
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
}

TEST_F(ViewTest, ReportsWhatItCannotDescribe) {
    const auto expectRefusals = [&]<class View>(slot::ViewSlot<View> slot) {
        std::array<u32, 48> descriptor{}, before = descriptor;
        std::array<u32, 16> view{};
        view[3] = static_cast<u32>(ViewDimension::Texture2D);
        device->Call(slot, nullptr, reinterpret_cast<u64>(&descriptor));
        device->Call(slot, reinterpret_cast<const View*>(&view), 0);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG, E_INVALIDARG)) << slot.number;
        EXPECT_EQ(descriptor, before);
    };
    expectRefusals(slot::CreateShaderResourceView);
    expectRefusals(slot::CreateConstantBufferView);
    expectRefusals(slot::CreateUnorderedAccessView);
    expectRefusals(slot::CreateRenderTargetView);
    expectRefusals(slot::CreateDepthStencilView);

    const Rtv unknown{.dimension = ViewDimension{6}};
    Words words{};
    device->Call(slot::CreateRenderTargetView, &unknown, reinterpret_cast<u64>(&words));
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    const Depth volume{.dimension = ViewDimension::Texture3D};
    device->Call(slot::CreateDepthStencilView, &volume, reinterpret_cast<u64>(&words));
    EXPECT_THAT(Errors(), IsEmpty());
    EXPECT_EQ(words, Words{});
    device->Call(slot::CreateDepthStencilView, &volume, 0);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
}

struct SwitchedViewTest : ViewTest {
    SwitchedViewTest()
        : ViewTest(sim::FrontEnd()
                       .With(sim::Switch::NewerTiling)
                       .With(sim::Switch::SelectsMissingChannels)
                       .With(sim::Switch::CutsVolumesToView)
                       .With(sim::Switch::TextureCacheBypass)) {}
};

TEST_F(SwitchedViewTest, ViewsFollowTheSwitchesOfTheGpu) {
    const SrvCase reads[] = {
        {"tiles of 64 KiB",
         Array(Texture(Format::R8G8B8A8_UNORM, 0, TextureLayout::Undefined64K), 1, 9),
         Texture2DSrv(Format::R8G8B8A8_UNORM),
         {{0x331D7000, 0x28000060, 0x7F00FF, 0x3FF, 0, 0x80200, 0, 0x09770000}}},
        {"without green, blue and alpha",
         Texture(Format::R8_UNORM),
         Texture2DSrv(Format::R8_UNORM),
         {{0x3501F000, 0x28000020, 0x7F00FF, 0xFF, 0, 0, 0, 0x8010000}}},
        {"without the texture cache",
         Texture(Format::BC7_UNORM),
         Texture2DSrv(Format::BC7_UNORM),
         {{0x3689F200, 0x28000008, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
    };
    Check<Srv>(slot::CreateShaderResourceView, reads);
    const UavCase writes[] = {
        {"as deep as the view",
         Texture3D(Format::R32_FLOAT, ResourceFlags::UnorderedAccess),
         TextureUav(ViewDimension::Texture3D, Format::R32_FLOAT, {0, 2, 3}),
         {{0x4361F000, 0x2E000030, 0x7F00FF, 0x4003FF, 0x80100, 0, 0, 0x09770000}}},
        {"without the texture cache",
         Texture(Format::BC7_UNORM, ResourceFlags::UnorderedAccess),
         TextureUav(ViewDimension::Texture2D, Format::BC7_UNORM, {0, 0, 1}),
         {{0x3689F200, 0x2E000008, 0x7F00FF, 0x3FF, 0, 0, 0, 0x09770000}}},
    };
    Check<Uav>(slot::CreateUnorderedAccessView, writes);
}

TEST_F(SwitchedViewTest, TiledBuffersAreMarkedInEveryView) {
    ResourceDescription description =
        sim::DescribeBuffer(0x20000, ResourceFlags::UnorderedAccess | ResourceFlags::RenderTarget);
    description.layout = TextureLayout::Undefined64K;
    const sim::Resource buffer(*device, description, sim::Resource::Reserved());
    const auto modeOf = [&](auto slot, auto view) {
        view.resource = buffer.Handle();
        view.format = Format::R32_UINT;
        view.dimension = ViewDimension::Buffer;
        return SurfaceStateDescriptor(Describe(slot, view)).Get(SurfaceStateDescriptor::TiledResourceMode);
    };
    EXPECT_EQ(modeOf(slot::CreateShaderResourceView, Srv{.buffer = {.elementCount = 4}}), 2u);
    EXPECT_EQ(modeOf(slot::CreateUnorderedAccessView, Uav{.buffer = {.elementCount = 4}}), 2u);
    EXPECT_EQ(modeOf(slot::CreateRenderTargetView, Rtv{.buffer = {.elementCount = 4}}), 2u);
}

}  // namespace

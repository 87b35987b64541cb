#include "sim/slots.h"
#include "tests/resources/fixture.h"

namespace BRIVO {
namespace {

TEST_F(ResourceTest, SubresourcesAreFoundByTheirTiles) {
    const auto texture = [](Format format, u32 height, u32 layout, u16 slices = 1, u16 mips = 1) {
        ddi::ResourceDescription description = DescribeTexture(format, 256, height);
        description.layout = layout;
        description.depthOrArraySize = slices;
        description.mipCount = mips;
        return description;
    };
    constexpr u32 Tiled = TextureLayout::TiledY;
    auto volume = texture(Format::R8_UNORM, 128, Tiled, 4);
    volume.dimension = ddi::ResourceDimension::Texture3D;
    const auto in64K = [](ddi::ResourceDescription description) {
        description.layout = TextureLayout::Undefined64K;
        return description;
    };
    auto wideVolume = volume;
    wideVolume.format = Format::R32_UINT;
    auto multisampled = texture(Format::R32_UINT, 128, Tiled);
    multisampled.sampleCount = 4;
    auto stencil = texture(Format::D24_UNORM_S8_UINT, 128, TextureLayout::Undefined64K);
    stencil.flags = ResourceFlags::DepthStencil;
    const struct {
        const char* what;
        ddi::ResourceDescription resource;
        u32 subresource;
        ddi::SubresourceInfo info;
        bool isReserved = false;
    } cases[] = {
        {"a slice that begins inside a tile",
         texture(Format::R32_UINT, 100, Tiled, 2),
         1,
         {0x18000, 0x8000, 0, 0, 4}},
        {"tiles of 64 KiB",
         texture(Format::R32_UINT, 128, TextureLayout::Undefined64K, 2),
         1,
         {0x20000, 0x20000}},
        {"beyond 4 GiB",
         texture(Format::R32_UINT, 16384, TextureLayout::Undefined64K, 300),
         299,
         {0x12B000000, 0x20000},
         true},
        {"volume", volume, 0, {0, 0x2000, 0x8000}},
        {"volume in tiles of 32 slices", in64K(volume), 0, {0, 0x40000, 0x100000}},
        {"volume in tiles of 16 slices", in64K(wideVolume), 0, {0, 0x80000, 0x200000}},
        {"luma", texture(Format::NV12, 128, Tiled), 0, {0, 0x2000}},
        {"chroma", texture(Format::NV12, 128, Tiled), 1, {0x8000, 0x2000}},
        {"chroma in wider tiles than its luma",
         texture(Format::NV12, 128, TextureLayout::Undefined64K),
         1,
         {0x20000, 0x10000}},
        {"chroma in tiles as wide as those of its luma",
         texture(Format::P010, 128, TextureLayout::Undefined64K),
         1,
         {0x10000, 0x10000}},
        {"stencil", stencil, 1, {}},
        {"a mip in the standard swizzle",
         texture(Format::R32_UINT, 256, TextureLayout::Standard64K, 1, 2),
         1,
         {0x40000, 0x400}},
        {"mips share tiles", texture(Format::R32_UINT, 128, Tiled, 1, 2), 1, {}},
        {"samples share tiles", multisampled, 0, {}},
        {"linear", texture(Format::R32_UINT, 128, TextureLayout::RowMajor), 0, {}},
        {"the layout that the driver chose",
         texture(Format::R32_UINT, 128, TextureLayout::Unknown, 2),
         1,
         {0x20000, 0x8000}},
    };
    const auto fields = [](const ddi::SubresourceInfo& info) {
        return std::tuple(info.offset, info.rowPitch, info.depthPitch, info.tileX, info.tileY);
    };
    for (const auto& test : cases) {
        const auto made = test.isReserved ? std::make_unique<sim::Resource>(*device, test.resource,
                                                                            sim::Resource::Reserved())
                                          : std::make_unique<sim::Resource>(*device, test.resource);
        ddi::SubresourceInfo info{1, 1, 1, 1, 1};
        device->Call(slot::CheckSubresourceInfo, made->Handle(), test.subresource, &info);
        EXPECT_EQ(fields(info), fields(test.info)) << test.what;
    }
}

TEST_F(ResourceTest, TheOldestInterfacesGetTheAllocationWithItsInfo) {
    const sim::Device older(*adapter, ddi::DdiVersion::Of(ddi::Interface10, 5));
    const sim::Resource made(
        older, DescribeTexture(Format::D24_UNORM_S8_UINT, 300, 200, ResourceFlags::DepthStencil));
    ddi::ResourceAllocationInfoV1 before, after;
    u32 allocation = 0;
    older.Call(slot::OlderCheckResourceAllocationInfo, &made.Description(), 0, 0, 1, &before);
    older.Call(slot::OlderCheckExistingResourceAllocationInfo, made.Handle(), &after, &allocation);
    EXPECT_GT(after.auxiliarySize, 0u);
    EXPECT_EQ(std::memcmp(&before, &after, sizeof after), 0);
    std::lock_guard lock(runtime.kernel.mutex);
    EXPECT_GE(runtime.kernel.FindAllocation(allocation).size, after.size + after.auxiliarySize);
}

}  // namespace
}  // namespace BRIVO

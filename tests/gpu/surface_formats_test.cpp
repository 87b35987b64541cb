#include "gpu/surface_formats.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "core/memory_layout_module.h"
#include "siblings/skm_allocation.h"
#include "sim/front_end.h"
#include "sim/machine.h"

namespace BRIVO {
namespace {

using F = ddi::Format;

constexpr f32 Infinity = std::numeric_limits<f32>::infinity();
constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN();

TEST(SurfaceFormats, EveryFormatReportsItsSupport) {
    const struct {
        F format;
        u32 hardwareCode, support;
        bool samples;
    } cases[] = {
        {F::Unknown, 0, 0x80000000, false},
        {F::R32G32B32A32_FLOAT, 0, 0x3021F, true},
        {F::R32G32B32_TYPELESS, 0x042, 0x80000000, false},
        {F::R8G8B8A8_UNORM, 0x0C7, 0x3021F, true},
        {F::D24_UNORM_S8_UINT, 0x0D9, 0x8, true},
        {F::R1_UNORM, 0, 0x80000000, false},
        {F::B8G8R8A8_TYPELESS, 0x0C0, 0x10001, true},
        {F::NV12, 0x143, 0x4207, false},
        {F::B4G4R4A4_UNORM, 0x104, 0x1041F, true},
        {F::P208, 0, 0x80000000, false},
        {F{200}, 0, 0x80000000, false},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(u32(expected.format));
        EXPECT_EQ(GetHardwareSurfaceFormat(expected.format), GpuFormat{expected.hardwareCode});
        EXPECT_EQ(GetFormatSupportFlags(expected.format), expected.support);
        EXPECT_TRUE(IsMultisampleCountSupported(expected.format, 1));
        EXPECT_EQ(IsMultisampleCountSupported(expected.format, 4), expected.samples);
        EXPECT_FALSE(IsMultisampleCountSupported(expected.format, 3));
        EXPECT_FALSE(IsMultisampleCountSupported(expected.format, 32));
    }
}

// The driver and the module each have a table of their own.
TEST(SurfaceFormats, TheMemoryLayoutModuleHasTheSameElementSizes) {
    const sim::Machine machine;
    sim::FrontEnd frontEnd;
    const MemoryLayoutModule module(frontEnd.Block());
    siblings::SkmClient* client = module.Client();
    for (u32 format = 1; format < 134; ++format) {
        const SurfaceFormat& row = SurfaceFormatOf(F{format});
        if (row.layoutCode == 0 || F{format} == F::R1_UNORM) continue;
        SCOPED_TRACE(format);
        const auto code = static_cast<u32>(row.layoutCode);
        EXPECT_EQ(client->operations->IsPlanarFormat(client, code), row.planes != 0);
        EXPECT_EQ(client->operations->IsBlockFormat(client, code), row.BlockWidth() > 1);
        const siblings::SkmLayoutDescription description{
            .resourceType = 2, .format = code, .width = 4, .height = 4};
        EXPECT_EQ(siblings::CreateLayout(*client, description)->bitsPerElement, row.bits);
    }
}

TEST(SurfaceFormats, CopyRecordsHaveTheFormatsProperties) {
    const struct {
        F format;
        i32 index;
        u32 properties;
    } cases[] = {
        {F::R32G32B32A32_UINT, 204, 0xC4451004},
        {F::BC1_UNORM_SRGB, 320, 0xC5124801},
        {F::NV12, 349, 0xC4440110},
        {F::YUY2, 379, 0xC4488400},
    };
    for (const auto& expected : cases) {
        CopyFormatRecord record{-1, {{0xFFFFFFFF}}};
        MergeFormatTableBits(expected.format, record);
        EXPECT_EQ(record.formatIndex, expected.index);
        EXPECT_EQ(record.properties.dwords[0], expected.properties) << expected.index;
    }
}

TEST(SurfaceFormats, EncodersKeepTheOtherBits) {
    const auto surfaceState = [](u32 dword, F format) {
        EncodeSurfaceStateFormat(dword, format);
        return dword;
    };
    const auto vertexElement = [](u32 dword, F format) {
        EncodeVertexElementFormat(dword, format);
        return dword;
    };
    EXPECT_EQ(surfaceState(0xFFFFFFFF, F::R8G8B8A8_UNORM), 0xFB1FFFFF);
    EXPECT_EQ(surfaceState(0x12345678, F::R8G8B8A8_TYPELESS), 0x12345678u);
    EXPECT_EQ(surfaceState(0x12345678, F::D32_FLOAT), 0x12345678u);
    EXPECT_EQ(surfaceState(0x12345678, F{116}), 0x12345678u);
    EXPECT_EQ(vertexElement(0xFFFFFFFF, F::R32G32B32_FLOAT), 0xFE40FFFF);
    EXPECT_EQ(vertexElement(0x12345678, F::R8G8B8A8_UNORM_SRGB), 0x12345678u);

    std::array<u8, 32> masks{};
    masks[0] = 0xF;
    masks[9] = 0x3;
    EXPECT_THAT(EncodeVfComponentPacking(masks), testing::ElementsAre(0xF, 0x30, 0, 0));
}

TEST(SurfaceFormats, ClearChannelsAreConvertedToTheFormat) {
    constexpr u32 Unsigned = 0x0CB;
    constexpr u32 Signed = 0x0CA;
    const struct {
        u32 hardwareCode;
        f32 value;
        u32 channel;
    } cases[] = {
        {Unsigned, 2.9f, 2},
        {Unsigned, 300, 300},
        {Unsigned, -1.5f, 0},
        {Unsigned, 5e9f, 0xFFFFFFFF},
        {Unsigned, NaN, 0},
        {Unsigned, Infinity, 0xFFFFFFFF},
        {Unsigned, -Infinity, 0},
        {Signed, -2.9f, 0xFFFFFFFE},
        {Signed, NaN, 0},
        {Signed, 3e9f, 0x7FFFFFFF},
        {Signed, -3e9f, 0x80000000},
        {Signed, -Infinity, 0x80000000},
        {Signed, -0x1p31f, 0x80000000},
        {0x0C7, 0.5f, 0x3F000000},
        {600, 0.5f, 0x3F000000},
    };
    for (const auto& [hardwareCode, value, channel] : cases) {
        EXPECT_EQ(ConvertClearChannelToFormat(GpuFormat{hardwareCode}, value), channel)
            << hardwareCode << " " << value;
    }
}

TEST(SurfaceFormats, HardwareCodesHaveTheirProperties) {
    EXPECT_EQ(GetSurfaceFormatProperties(GpuFormat{0x0C7}), 0u);
    EXPECT_EQ(GetSurfaceFormatProperties(GpuFormat{0x0CB}), LosslessCompressionProperty);
    EXPECT_EQ(GetSurfaceFormatProperties(GpuFormat{600}), 0u);
    EXPECT_THAT(GetDefaultChannelSelect(GpuFormat{0x0D8}),
                testing::ElementsAre(SelectRed, SelectZero, SelectZero, SelectOne));
    EXPECT_THAT(GetDefaultChannelSelect(GpuFormat{0x144}),
                testing::ElementsAre(SelectZero, SelectZero, SelectZero, SelectAlpha));
    EXPECT_THAT(GetDefaultChannelSelect(GpuFormat{600}),
                testing::ElementsAre(SelectRed, SelectGreen, SelectBlue, SelectAlpha));
    EXPECT_EQ(GetDepthBufferFormat(F::D32_FLOAT), 1u);
    EXPECT_EQ(GetDepthBufferFormat(F::D32_FLOAT_S8X24_UINT), 1u);
    EXPECT_EQ(GetDepthBufferFormat(F::D24_UNORM_S8_UINT), 3u);
    EXPECT_EQ(GetDepthBufferFormat(F::D16_UNORM), 5u);
}

}  // namespace
}  // namespace BRIVO

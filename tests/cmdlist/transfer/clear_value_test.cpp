#include "blt/clear_value.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "blt/resolve_kernels.h"

namespace {

using namespace BRIVO;
using Lanes = std::array<u32, 4>;

TEST(ClearValues, BecomeTheBitsOfTheirFormat) {
    constexpr f32 Infinite = INFINITY;
    const struct {
        u32 format;
        u32 packMode;
        std::array<f32, 4> color;
        u32 dword;
    } cases[] = {
        {0x0C7, 4, {1, 0.5f, 0, 1}, 0xFF0080FF},
        {0x0C7, 4, {NAN, Infinite, -Infinite, 2}, 0xFF00FF00},
        {0x0CC, 2, {0.5f, 2}, 0xFFFF7FFF},
        {0x0CC, 2, {-0.25f, NAN}, 0},
        {0x0CD, 2, {-3, Infinite}, 0x7FFF8001},
        {0x0CA, 4, {-128, -200, 127.9f, -1.9f}, 0xFF7F8080},
        {0x0CF, 2, {70000, 3.9f}, 0x0003FFFF},
        {0x0C2, 4, {1, 0, 1, 0.5f}, 0x7FF003FF},
        {0x0C4, 4, {5, 2000, 0, 7}, 0xC00FFC05},
        {0x0D0, 2, {65536, -Infinite}, 0xFC007BFF},
        {0x0D0, 2, {1.0009765625f, 1.00097f}, 0x3C003C01},
        {0x0D0, 2, {NAN, -1e-10f}, 0x8000FE00},
        {0x0D0, 2, {0x1.8p-24f, 0x1.ffcp-15f}, 0x03FF0001},
        {0x0D0, 2, {0, 1e38f}, 0x7BFF0000},
        {0x144, 1, {0, 0, 0.25f, 1}, 0xFF},
        {0x0D7, 1, {1.5f}, 0x3FC00000},
        {0x000, 1, {1, 1, 1, 1}, 0},
    };
    for (const auto& [format, packMode, color, dword] : cases) {
        Lanes wide = std::bit_cast<Lanes>(color), narrow = wide;
        PackClearColor({GpuFormat{format}, GpuFormat{0x002}, packMode}, wide);
        PackClearColor({GpuFormat{format}, GpuFormat{0x083}, packMode}, narrow);
        EXPECT_EQ(wide, (Lanes{dword, dword, dword, dword})) << std::hex << dword;
        EXPECT_EQ(narrow, (Lanes{dword & 0xFFFF, dword >> 16, dword & 0xFFFF, dword >> 16}))
            << std::hex << dword;
    }
}

TEST(ResolveKernels, HaveTheirNumbers) {
    using enum ResolveOperation;
    using enum DispatchWidthCode;
    EXPECT_EQ(SelectResolveKernel(2, Average, Pixels8, false), 36u);
    EXPECT_EQ(SelectResolveKernel(16, Maximum, Pixels32, true), 131u);
    EXPECT_EQ(SelectResolveKernel(4, Minimum, Pixels16, false, true), 58u);
    EXPECT_EQ(SelectIntegerResolveKernel(2, Minimum, Pixels8), 148u);
    EXPECT_EQ(SelectIntegerResolveKernel(16, Maximum, Pixels32), 147u);
    EXPECT_EQ(SelectDepthResolveKernel(8, Maximum, Pixels16), 205u);
    for (const u32 samples : {1, 3, 32})
        EXPECT_EQ(SelectResolveKernel(samples, Average, Pixels16, false), 362u);
}

}  // namespace

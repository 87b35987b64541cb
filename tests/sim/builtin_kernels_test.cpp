#include "sim/gpu/builtin_kernels.h"

#include <gmock/gmock.h>

#include "blt/kernel_placeholder.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"
#include "sim/buffer.h"

namespace sim {
namespace {

// A surface of 16 x 40 elements of 4 bytes.
struct Surface {
    u64 address;
    u32 tileMode;  // 0: linear, 3: tiles of 128 bytes and 32 rows
    u32 format = 0x0D7;

    std::array<u32, 16> State() const {
        std::array<u32, 16> state{};
        state[0] = 1u << 29 | format << 18 | 1u << 16 | 1u << 14 | tileMode << 12;
        state[2] = 39u << 16 | 15;
        state[3] = 127;  // pitch
        state[8] = static_cast<u32>(address);
        state[9] = static_cast<u32>(address >> 32);
        return state;
    }
};

class BuiltinKernelsTest : public testing::Test {
  protected:
    static constexpr u32 Code = 0, States = 64, Table = 256, Vertices = 512, Stream = 1024;

    // Draws the rectangle (1, 2) to (16, 40). Every vertex also carries `values`, or its own position if that
    // is null.
    void Draw(u32 kernel, const Surface& target, const Surface& source, const u32* values = nullptr) {
        heap.At<BRIVO::KernelPlaceholder>(Code) = {.index = kernel};
        heap.At<std::array<u32, 16>>(States) = target.State();
        heap.At<std::array<u32, 16>>(States + 64) = source.State();
        heap.At<std::array<u32, 2>>(Table) = {States, States + 64};
        const f32 corners[3][2] = {{16, 40}, {1, 40}, {1, 2}};
        for (u32 i = 0; i < 3; ++i) {
            const f32 vertex[8] = {corners[i][0], corners[i][1], 1, 1, corners[i][0], corners[i][1], 0, 0};
            std::memcpy(&heap.At<u8>(Vertices + 32 * i), vertex, sizeof vertex);
            if (values != nullptr) std::memcpy(&heap.At<u8>(Vertices + 32 * i + 16), values, 16);
        }
        const u32 low = static_cast<u32>(heap.Address()), high = static_cast<u32>(heap.Address() >> 32);
        const u32 commands[] = {0x7A000004, 0x101C3D,   0,  // all caches are flushed
                                0,          0,          0,
                                0x61010011, 0,          0,
                                0,          low | 1,    high,
                                0,          0,          0,
                                0,          low | 1,    high,
                                0,          0,          0,
                                0,          0,          0,
                                0,          0x7820000A, 0,
                                0,          0,          0,
                                0,          2,          0,
                                0,          0,          0,
                                0,  // 16 pixels at once
                                0x782A0000, Table,      0x784B0000,
                                15,  // rectangles
                                0x78080003, 0x4020,     low + Vertices,
                                high,       96,  // bytes of vertices
                                0x7B000005, 0,          3,
                                0,          1,          0,
                                0,          0x05000000};
        std::memcpy(&heap.At<u8>(Stream), commands, sizeof commands);
        runtime.kernel.gpu.Run(context, heap.Address() + Stream, sizeof commands);
    }

    Runtime runtime;
    Buffer heap{runtime, 4096};
    Buffer memory{runtime, 3 << 13};
    GpuContext context;
};

TEST_F(BuiltinKernelsTest, CopiesGoIntoTilesAndOutAgain) {
    const Surface first{memory.Address(), 0}, tiled{memory.Address() + (1 << 13), 3},
        last{memory.Address() + (2 << 13), 0};
    for (u32 i = 0; i < 40 * 32; ++i) memory.At<u32>(4 * i) = i;
    Draw(11, tiled, first);
    Draw(11, last, tiled);
    EXPECT_EQ(memory.At<u32>((2 << 13) + 39 * 128 + 15 * 4), 39u * 32 + 15);
    EXPECT_EQ(memory.At<u32>((2 << 13) + 2 * 128 + 4), 2u * 32 + 1);
    EXPECT_EQ(memory.At<u32>((2 << 13) + 2 * 128), 0u) << "left of the rectangle";
    EXPECT_EQ(memory.At<u32>((1 << 13) + 32 * 128 + 4), 32u * 32 + 1) << "the second row of tiles";
}

TEST_F(BuiltinKernelsTest, ClearsWriteTheFormatOfTheirTarget) {
    const f32 color[4] = {1, 0.5f, 0, 1};
    const Surface target{memory.Address(), 0, 0x0C7};
    Draw(4, target, target, reinterpret_cast<const u32*>(color));
    EXPECT_EQ(memory.At<u32>(2 * 128 + 4), 0xFF0080FFu);
    EXPECT_EQ(memory.At<u32>(2 * 128), 0u);
}

}  // namespace
}  // namespace sim

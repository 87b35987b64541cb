#include "sim/gpu/element_format.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/bytes.h"

namespace sim {
namespace {

Channels Floats(f32 red, f32 green, f32 blue, f32 alpha) {
    return std::bit_cast<Channels>(std::array{red, green, blue, alpha});
}

Channels Integers(i32 red, i32 green, i32 blue, i32 alpha) {
    return std::bit_cast<Channels>(std::array{red, green, blue, alpha});
}

TEST(ElementFormatTest, ValuesAreRoundedAndClampedIntoElementsAndComeBack) {
    const struct {
        const char* name;
        u32 code;
        Channels stored;
        u64 element;
        Channels loaded;
    } cases[] = {
        {"B8G8R8A8_UNORM", 0x0C0, Floats(2, 0.199f, NAN, -1), 0x00FF3300, Floats(1, 0.2f, 0, 0)},
        {"B8G8R8X8_UNORM", 0x0E9, Floats(1, 0, 0.2f, 0.5f), 0x00FF0033, Floats(1, 0, 0.2f, 1)},
        {"R8G8B8A8_UNORM_SRGB", 0x0C8, Floats(0.5f, 0, 1, 0.2f), 0x33FF00BC, Floats(0.50288646f, 0, 1, 0.2f)},
        {"R8G8_SNORM", 0x107, Floats(-2, 1, 1, 0), 0x7F81, Floats(-1, 1, 0, 1)},
        {"B5G6R5_UNORM", 0x100, Floats(1, 1 / 63.0f, 0, 0), 0xF820, Floats(1, 1 / 63.0f, 0, 1)},
        {"A8_UNORM", 0x144, Floats(1, 1, 1, 0.2f), 0x33, Floats(0, 0, 0, 0.2f)},
        {"R10G10B10A2_UINT", 0x0C4, Integers(1, 2000, 3, 2), 0x803FFC01, Integers(1, 1023, 3, 2)},
        {"R16G16_SINT", 0x0CE, Integers(-40000, -2, 5, 5), 0xFFFE8000, Integers(-32768, -2, 0, 1)},
        {"R16G16B16A16_FLOAT", 0x084, Floats(1 + 0x1p-11f, -0x3p-25f, 1e9f, 2 - 0x1p-12f),
         0x4000'7BFF'8002'3C00, Floats(1, -0x1p-23f, 65504, 2)},
        {"R11G11B10_FLOAT", 0x0D3, Floats(1.5f, -1, INFINITY, 0), 0xF80003E0, Floats(1.5f, 0, INFINITY, 1)},
    };
    for (const auto& c : cases) {
        const ElementFormat& format = ElementFormat::Of(c.code);
        const ElementBytes element = format.Encode(c.stored);
        EXPECT_EQ(base::Load<u64>(element.data()), c.element) << c.name;
        EXPECT_EQ(format.Decode(element), c.loaded) << c.name;
    }
}

}  // namespace
}  // namespace sim

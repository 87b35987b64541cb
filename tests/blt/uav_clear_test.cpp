#include "tests/blt/model_test.h"

namespace sim {
namespace {

using ddi::ViewDimension;
using UavClears = ModelTest;

constexpr u32 Writable = ResourceFlags::UnorderedAccess;
constexpr std::array<u32, 4> Values{0x89ABCDEF, 2, 3, 4};
const std::vector<u8> FirstValue{0xEF, 0xCD, 0xAB, 0x89};

ddi::UnorderedAccessViewDescription Elements(Format format, u32 first, u32 count, u32 stride = 0) {
    return {.format = format,
            .dimension = ViewDimension::Buffer,
            .buffer = {.firstElement = first,
                       .elementCount = count,
                       .stride = stride,
                       .flags = format == Format::R32_TYPELESS ? ddi::BufferViewFlags::Raw : 0}};
}

TEST_F(UavClears, OfBuffersUseFewRectangles) {
    constexpr Format Raw = Format::R32_TYPELESS;
    const UavClear dwords{Values, FirstValue};
    const struct {
        ddi::UnorderedAccessViewDescription view;
        UavClear clear;
        Sizes pieces;
    } cases[] = {
        {Elements(Raw, 4, 25000), dwords, {{6250, 1, 16}}},
        {Elements(Raw, 4, 25002), dwords, {{12501, 1, 8}}},
        {Elements(Raw, 4, 25001), dwords, {{16384, 1, 4}, {8617, 1, 4}}},
        {Elements(Raw, 0, 25001), dwords, {{768, 32, 4}, {425, 1, 4}}},
        {Elements(Raw, 1024, 0x80000), dwords, {{4096, 32, 16}}},
        {Elements(Raw, 0, 0x80000 + 1030), dwords, {{8192, 32, 8}, {16, 32, 8}, {3, 1, 8}}},
        {Elements(Raw, 0, 1020), dwords, {{255, 1, 16}}},
        {Elements(Format::R32_UINT, 1, 8), dwords, {{8, 1, 4}}},
        {Elements(Format::R32_UINT, 2, 8), dwords, {{4, 1, 8}}},
        {Elements(Format::Unknown, 3, 7, 12), dwords, {{21, 1, 4}}},
        {Elements(Format::R8_UINT, 0, 70001), {{0x5A}, {0x5A}}, {{2176, 32, 1}, {369, 1, 1}}},
        {Elements(Format::R32G32_UINT, 5, 40000),
         {{1, 2}, {1, 0, 0, 0, 2, 0, 0, 0}},
         {{16384, 1, 8}, {16384, 1, 8}, {7232, 1, 8}}},
        {Elements(Format::R32_UINT, 0, 0x1000), {Values, FirstValue, {{-5, -5, 0x1000, 1}}}, {{32, 32, 16}}},
        {Elements(Raw, 4, 50000),
         {Values, FirstValue, {{20000, 0, 0x7FFFFFFF, 9}, {-9, -9, 3, 1}, {0, 1, 9, 2}}},
         {{16384, 1, 4}, {13616, 1, 4}, {3, 1, 4}}},
        {Elements(Raw, 0, 100), {Values, FirstValue, {{100, 0, 200, 1}, {9, 0, 3, 1}}}, {}},
    };
    for (const auto& test : cases) {
        for (const bool isFloat : {false, true}) {
            SCOPED_TRACE(testing::Message() << &test - cases << " " << isFloat);
            resources.clear();
            UavClear clear = test.clear;
            clear.isFloat = isFloat;
            if (isFloat && clear.element != FirstValue) continue;
            const CommandList list = NewList();
            ClearUav(app->device, list, NewBuffer(8 * u64{test.view.buffer.elementCount} + 8192), test.view,
                     clear);
            RunAndCompare(list);
            EXPECT_EQ(PieceSizes(), test.pieces);
        }
    }
}

TEST_F(UavClears, OfTexturesStayInTheirView) {
    constexpr u32 Any = TextureLayout::Unknown;
    const std::vector<ddi::Rect> rects{
        {-3, -3, 2, 2}, {5, 1, 40000, 3}, {3, 4, 4, 900}, {900, 0, 901, 9}, {2, 2, 1, 9}};
    const UavClear dwords{Values, FirstValue};
    const UavClear color{std::bit_cast<std::array<u32, 4>>(std::array{1.0f, 0.5f, 0.0f, 0.2f}),
                         {0xFF, 0x80, 0, 0x33},
                         {},
                         true};
    const struct {
        TextureShape shape;
        ddi::TextureTarget view;
        UavClear clear;
        u32 kernel;
    } cases[] = {
        {{Format::R32_UINT, 70, 40, 5, 3, Any, Writable}, {1, 2, 2}, dwords, 1},
        {{Format::R8G8B8A8_UNORM, 33, 9, 1, 1, TextureLayout::RowMajor, Writable}, {0, 0, 1}, color, 4},
        {{Format::R32_UINT, 200, 150, 2, 6, TextureLayout::Undefined64K, Writable}, {3, 1, 1}, dwords, 1},
        {TextureShape{Format::R32_UINT, 40, 1, 4, 2, Any, Writable}.As(ddi::ResourceDimension::Texture1D),
         {1, 1, 2},
         dwords,
         4},
        {TextureShape{Format::R32_UINT, 20, 12, 12, 2, Any, Writable}.AsVolume(), {1, 2, 3}, dwords, 1},
        {TextureShape{Format::R32_UINT, 40, 12, 20, 1, TextureLayout::Standard64K, Writable}.AsVolume(),
         {0, 14, 4},
         dwords,
         1},
        {{Format::R32_UINT, 3, 2, 2048, 1, Any, Writable}, {0, 0, 2048}, dwords, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        resources.clear();
        const ddi::UnorderedAccessViewDescription view{
            .format = test.shape.format,
            .dimension = static_cast<ViewDimension>(test.shape.dimension),
            .texture = test.view};
        UavClear inRects = test.clear;
        inRects.rects = rects;
        const CommandList list = NewList();
        ClearUav(app->device, list, NewTexture(test.shape), view, test.clear);
        ClearUav(app->device, list, NewTexture(test.shape), view, inRects);
        RunAndCompare(list);
        EXPECT_EQ(Piece(0).Kernel(), test.kernel);
    }
}

TEST_F(UavClears, FindTheBlocksOfEachMip) {
    for (const u32 layout : {TextureLayout::Unknown, TextureLayout::TiledX, TextureLayout::Undefined64K}) {
        SCOPED_TRACE(layout);
        resources.clear();
        ModelResource& blocks = NewTexture({Format::BC1_UNORM, 8200, 36, 2, 9, layout, Writable});
        const CommandList list = NewList();
        for (u32 mip = 0; mip < 9; ++mip) {
            const std::array<u32, 4> values{mip, FirstValue[0]};
            ClearUav(app->device, list, blocks,
                     {.format = Format::R32G32_UINT,
                      .dimension = ViewDimension::Texture2D,
                      .texture = {mip, mip % 2, 1}},
                     {values,
                      {reinterpret_cast<const u8*>(values.data()),
                       reinterpret_cast<const u8*>(values.data() + 2)}});
        }
        RunAndCompare(list);
    }
}

TEST_F(UavClears, PutTheLowBitsOfIntegersIntoTheirChannels) {
    constexpr std::array<u32, 4> Wide{0xABCDE123, 0x12345678, 0x3FF03, 0xFFFFFF04};
    const struct {
        Format format;
        std::vector<u8> element;
    } cases[] = {{Format::R8G8B8A8_UNORM, {0x23, 0x78, 0x03, 0x04}},
                 {Format::R8G8B8A8_SINT, {0x23, 0x78, 0x03, 0x04}},
                 {Format::B8G8R8A8_UNORM, {0x03, 0x78, 0x23, 0x04}},
                 {Format::A8_UNORM, {0x04}},
                 {Format::R8_SNORM, {0x23}},
                 {Format::R8G8_UINT, {0x23, 0x78}},
                 {Format::R16_SINT, {0x23, 0xE1}},
                 {Format::R16G16_UINT, {0x23, 0xE1, 0x78, 0x56}},
                 {Format::R16G16_FLOAT, {0x23, 0xE1, 0x78, 0x56}},
                 {Format::R16G16B16A16_UNORM, {0x23, 0xE1, 0x78, 0x56, 0x03, 0xFF, 0x04, 0xFF}},
                 {Format::R10G10B10A2_UNORM, {0x23, 0xE1, 0x39, 0x30}},  // 0x123, 0x278, 0x303, 0
                 {Format::R11G11B10_FLOAT, {0x23, 0xC1, 0xF3, 0xC0}},    // 0x123, 0x678, 0x303
                 {Format::R32_FLOAT, {0x23, 0xE1, 0xCD, 0xAB}}};
    for (const auto& [format, element] : cases) {
        SCOPED_TRACE(static_cast<u32>(format));
        resources.clear();
        const CommandList list = NewList();
        for (const std::vector<ddi::Rect>& rects :
             {std::vector<ddi::Rect>{}, {{3, 0, 9, 1}, {11, 0, 12, 2}}}) {
            const UavClear clear{Wide, element, rects};
            ClearUav(app->device, list, NewBuffer(4096), Elements(format, 5, 100), clear);
            ClearUav(app->device, list, NewTexture({format, 20, 12, 3, 2, TextureLayout::Unknown, Writable}),
                     {.format = format, .dimension = ViewDimension::Texture2D, .texture = {1, 1, 2}}, clear);
        }
        RunAndCompare(list);
    }
}

TEST_F(UavClears, OfANullViewDrawNothing) {
    const CommandList list = NewList();
    ClearUav(app->device, list, NewBuffer(64), Elements(Format::R32_TYPELESS, 0, 0), {Values, FirstValue});
    RunAndCompare(list);
    EXPECT_THAT(PieceSizes(), testing::IsEmpty());
}

}  // namespace
}  // namespace sim

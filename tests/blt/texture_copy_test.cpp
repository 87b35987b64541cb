#include "resources/resource.h"
#include "sim/slots.h"
#include "tests/blt/model_test.h"

namespace sim {
namespace {

using State = BRIVO::SurfaceStateDescriptor;
using TextureCopies = ModelTest;

constexpr u32 Depth = ResourceFlags::DepthStencil, Target = ResourceFlags::RenderTarget;
constexpr u32 Any = TextureLayout::Unknown, Rows = TextureLayout::RowMajor,
              Large = TextureLayout::Undefined64K, Standard = TextureLayout::Standard64K;

const TextureShape Shapes[] = {
    {Format::R8_UNORM, 130, 37, 3, 8},
    {Format::R16_FLOAT, 70, 9, 2, 3, Rows},
    {Format::R8G8B8A8_UNORM, 150, 21, 2, 4, TextureLayout::TiledX},
    {Format::R8G8B8A8_UINT, 64, 40, 2, 3, Any, Target},
    {Format::R16G16B16A16_FLOAT, 140, 70, 2, 8, Large, Target},
    {Format::R8_UINT, 100, 100, 2, 7, Large},  // all of it in the mip tail
    {Format::R32G32B32A32_FLOAT, 512, 4, 1, 10, Standard},
    {Format::R32G32B32_FLOAT, 21, 7, 2, 3},
    {Format::R32G32B32_UINT, 6000, 3},  // too wide for one piece
    {Format::BC1_UNORM, 100, 60, 3, 7},
    {Format::BC7_UNORM, 300, 280, 2, 9, Large},
    {Format::YUY2, 66, 10, 2},
    {Format::NV12, 66, 34, 2},
    {Format::P010, 66, 34, 2, 1, Rows},
    {Format::NV12, 300, 34, 2, 1, Standard},
    {Format::NV12, 66, 34, 2, 1, Large},
    {Format::NV12, 520, 260, 1, 1, Large},
    {Format::P010, 260, 34, 2, 1, Large},
    {Format::D16_UNORM, 48, 20, 2, 3, Any, Depth},
    {Format::D24_UNORM_S8_UINT, 70, 70, 2, 3, Any, Depth},
    {Format::D32_FLOAT_S8X24_UINT, 70, 20, 2, 2, Large, Depth},
    TextureShape{Format::R32_UINT, 77, 1, 3, 5}.As(ddi::ResourceDimension::Texture1D),
    // Textures that lie in a single row, longer than any pitch
    TextureShape{Format::R32G32B32A32_FLOAT, 9000, 1, 2, 3}.As(ddi::ResourceDimension::Texture1D),
    TextureShape{Format::R32G32B32_FLOAT, 9000, 1, 2, 3}.As(ddi::ResourceDimension::Texture1D),
    TextureShape{Format::R16_UINT, 20, 11, 9, 4}.AsVolume(),
    TextureShape{Format::R32_FLOAT, 40, 35, 20, 6, Large}.AsVolume(),
    TextureShape{Format::BC3_UNORM, 24, 20, 5, 3}.AsVolume(),
    TextureShape{Format::BC1_UNORM, 140, 72, 18, 4, Standard}.AsVolume(),
    {Format::R8G8B8A8_UNORM, 33, 9, 2, 1, Any, Target, 4},
    {Format::R32_UINT, 70, 40, 2, 1, Large, Target, 8},
    {Format::D32_FLOAT_S8X24_UINT, 33, 18, 2, 1, Any, Depth, 2},
    {Format::D16_UNORM, 20, 9, 3, 1, Any, Depth, 16},
    {Format::R24G8_TYPELESS, 20, 9, 2, 1, Any, 0, 4},  // a stencil, but no depth buffer
};

ddi::Box MiddleOf(const ModelSubresource& model) {
    return {model.width / 3, model.height / 3, model.depth / 3, model.width, model.height, model.depth};
}

class EveryShape : public ModelTest, public testing::WithParamInterface<TextureShape> {};

TEST_P(EveryShape, IsCopiedWholeAndInRegions) {
    ModelResource &source = NewTexture(GetParam()), &whole = NewTexture(GetParam()),
                  &parts = NewTexture(GetParam());
    const CommandList list = NewList();
    CopyWhole(list, whole, source);
    for (u32 i = 0; i < source.subresources.size(); ++i) {
        const ModelSubresource& model = source[i];
        CopyRegion(list, {parts, i}, {model.width / 5, model.height / 5, model.depth / 5}, {source, i},
                   MiddleOf(model));
    }
    EndCopies(list);
    RunAndCompare(list);
}

TEST_P(EveryShape, IsCopiedFromAndToFootprints) {
    if (GetParam().samples > 1) return;
    ModelResource &texture = NewTexture(GetParam()), &other = NewTexture(GetParam());
    const CommandList list = NewList();
    ModelResource &upload = NewBuffer(1 << 18), &download = NewBuffer(1 << 20);
    u64 next = 512;
    for (u32 i = 0; i < texture.subresources.size(); ++i) {
        const ddi::Footprint footprint = FootprintOf(texture[i], 16);
        const Place place{texture[i].width / 5, texture[i].height / 5, texture[i].depth / 5};
        CopyRegion(list, {texture, i}, {}, {upload, 512 * i, footprint});
        CopyRegion(list, {other, i}, place, {upload, 512, footprint}, MiddleOf(other[i]));
        CopyRegion(list, {download, next, footprint}, place, {other, i}, MiddleOf(other[i]));
        next += base::AlignUp(footprint.slicePitch * footprint.depth, 512);
    }
    EndCopies(list);
    RunAndCompare(list);
    EXPECT_EQ(ReadBackDifference(*app, texture), "");
}

INSTANTIATE_TEST_SUITE_P(, EveryShape, testing::ValuesIn(Shapes));

TEST_F(TextureCopies, GoBetweenShapesWithElementsOfOneSize) {
    const struct {
        TextureShape first, second;
    } cases[] = {
        {{Format::BC1_UNORM, 64, 32}, {Format::R32G32_UINT, 16, 16, 1, 1, Any, Target}},
        {{Format::R8_UINT, 64, 8, 1, 1, TextureLayout::TiledX}, {Format::R8_UNORM, 64, 8}},
        {{Format::P010, 64, 32}, {Format::R16G16_UNORM, 32, 16, 1, 1, Any, Target}},
        {{Format::D32_FLOAT, 9, 5, 1, 1, Any, Depth, 4}, {Format::R32_FLOAT, 9, 5, 1, 1, Any, Target, 4}},
        {{Format::D16_UNORM, 4100, 2, 1, 1, Any, Depth, 8},
         {Format::D16_UNORM, 4100, 2, 1, 1, Any, Depth, 8}},
        {TextureShape{Format::R32_UINT, 9, 5, 4, 1, Large}.AsVolume(), {Format::R32_FLOAT, 9, 5}},
        {TextureShape{Format::R8_UINT, 64, 1, 3, 2, TextureLayout::TiledY}.As(
             ddi::ResourceDimension::Texture1D),
         TextureShape{Format::R8_UINT, 64, 1, 2, 2, TextureLayout::TiledY}.As(
             ddi::ResourceDimension::Texture1D)},
        // Mips that the GPU would look for elsewhere if their texels were joined
        {{Format::R8_UINT, 66, 4, 1, 3}, {Format::R8_UINT, 16, 1}},
        {TextureShape{Format::R8_UINT, 129, 1, 1, 3, TextureLayout::TiledY}.As(
             ddi::ResourceDimension::Texture1D),
         TextureShape{Format::R8_UINT, 32, 1, 1, 1, TextureLayout::TiledY}.As(
             ddi::ResourceDimension::Texture1D)},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        resources.clear();
        ModelResource &first = NewTexture(test.first), &second = NewTexture(test.second),
                      &back = NewTexture(test.first);
        const CommandList list = NewList();
        const auto last = [](ModelResource& texture) {
            return CopySide{texture, texture.subresources.size() - 1};
        };
        CopyRegion(list, last(second), {}, last(first));
        CopyRegion(list, last(back), {}, last(second));
        EndCopies(list);
        RunAndCompare(list);
    }
}

TEST_F(TextureCopies, UseTheWidestElementsThatEdgesAndLayoutsAllow) {
    constexpr Format Srgb = Format::R8G8B8A8_UNORM_SRGB;
    const struct {
        TextureShape shape;
        u32 mip, left, width;
        u32 drawn, format;
        Format source = Format::Unknown;  // if it differs
    } cases[] = {
        {{Format::R8_UINT, 256, 4}, 0, 0, 64, 4, 0x002},
        {{Format::R8_UINT, 256, 4}, 0, 2, 64, 32, 0x10D},
        {{Format::R8_UINT, 252, 4}, 0, 0, 64, 16, 0x0D7},
        {{Format::R8_UINT, 256, 4, 1, 3}, 2, 0, 64, 8, 0x087},
        {{Format::R8_UINT, 256, 4, 1, 1, Large}, 0, 0, 64, 64, 0x143},
        {{Format::R32G32B32_FLOAT, 16, 4}, 0, 4, 8, 24, 0x0D7},
        {{Format::R8G8B8A8_UNORM, 64, 16, 1, 1, Any, Target, 2}, 0, 0, 64, 64, 0x0C7},
        {{Format::R8G8B8A8_SNORM, 64, 16, 1, 1, Any, Target}, 0, 0, 64, 64, 0x0CB},
        {{Format::R8G8B8A8_SNORM, 64, 16, 1, 1, Any, Target}, 0, 0, 64, 64, 0x0CB, Srgb},
        {{Format::R16G16_SNORM, 64, 16, 1, 1, Any, Target}, 0, 0, 64, 64, 0x0CF},
        {{Format::R16G16B16A16_SNORM, 64, 16, 1, 1, Any, Target}, 0, 0, 64, 64, 0x083},
        {{Format::D16_UNORM, 64, 16, 1, 1, Any, Depth}, 0, 0, 64, 64, 0x10A},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        resources.clear();
        TextureShape source = test.shape;
        if (test.source != Format::Unknown) source.format = test.source;
        const CommandList list = NewList();
        CopyRegion(list, {NewTexture(test.shape), test.mip}, {}, {NewTexture(source), test.mip},
                   ddi::Box{test.left, 0, 0, test.left + test.width, 1, 1});
        EndCopies(list);
        RunAndCompare(list);
        EXPECT_EQ(PieceSizes().at(0)[0], test.drawn);
        EXPECT_EQ(Piece(0).Target().FormatCode(), test.format);
    }
}

// A copy with a box does not take the driver's short way for uploads.
TEST_F(TextureCopies, ThatArePlainUploadsDrawTheSameAsWithABox) {
    for (const u32 layout : {Any, Large, u32{TextureLayout::TiledX}}) {
        ModelResource& texture = NewTexture({Format::R16G16_FLOAT, 50, 30, 3, 2, layout});
        const CopySide image{NewBuffer(4096), 512, {{Format::R16G16_FLOAT, 20, 10, 1, 256}}};
        const CommandList list = NewList();
        CopyRegion(list, {texture, 3}, {4, 5, 0}, image);
        CopyRegion(list, {texture, 3}, {4, 5, 0}, image, ddi::Box{0, 0, 0, 20, 10, 1});
        RunAndCompare(list);
        for (const u32 entry : {0u, 1u})
            EXPECT_EQ(Piece(0).SurfaceState(entry), Piece(1).SurfaceState(entry));
    }
}

TEST_F(TextureCopies, SupportFootprintsThatNoSurfaceStateCanDescribe) {
    ModelResource &texture = NewTexture({Format::R32_UINT, 8, 3, 3}), &buffer = NewBuffer(1 << 20);
    const CommandList list = NewList();
    CopyRegion(list, {texture, 0}, {}, {buffer, 0, {{Format::R32_UINT, 8, 3, 1, 300032}}});
    CopyRegion(list, {texture, 1}, {}, {buffer, 0, {{Format::R32_UINT, 20000, 3, 1, 80128}}},
               ddi::Box{19990, 1, 0, 19998, 3, 1});
    CopyRegion(list, {buffer, 2, {{Format::R32_UINT, 8, 20000, 1, 32}}}, {1, 19000, 0}, {texture, 2});
    RunAndCompare(list);
}

TEST_F(TextureCopies, GoThroughTheCompressionAndUpdateItsRecord) {
    const ddi::ClearValue color{Format::R8G8B8A8_UINT, {1.5f, -2.5f, NAN, 3e9f}};
    ModelResource& texture = NewTexture({Format::R8G8B8A8_UINT, 32, 32, 1, 1, Any, Target}, &color);
    const CommandList list = NewList();
    CopyRegion(list, {texture, 0}, {}, {NewBuffer(4096), 0, FootprintOf(texture[0])});
    Run(list);

    const auto& inside = BRIVO::ObjectFromHandle<BRIVO::Resource>(texture.Handle());
    const State target(Piece(0).SurfaceState(0));
    EXPECT_EQ(target.Get(State::AuxMode), State::AuxiliaryMode::LosslessCompression);
    EXPECT_EQ(target.Get(State::AuxAddress), inside.Compression().gpuAddress);
    EXPECT_THAT(std::span(target.dwords).subspan(State::ClearValue),
                testing::ElementsAre(1u, -2u, 0u, 0x7FFFFFFFu));
    const auto record = Load<std::array<u32, 3>>(inside.AuxStateAddress());
    EXPECT_EQ(record[1], 1u);
    EXPECT_EQ(record[2], target.dwords[0]);

    const CommandList end = NewList();
    EndCopies(end);
    RunAndCompare(end);
}

// Copy queues leave textures in the common state, with no barrier that could resolve them.
TEST_F(TextureCopies, OnCopyQueuesLeavePlainPixels) {
    constexpr TextureShape Shape{Format::R16G16B16A16_UNORM, 64, 48, 1, 1, Any, Target};
    ModelResource &whole = NewTexture(Shape), &region = NewTexture(Shape), &source = NewTexture(Shape);
    const CommandList list(app->device, app->pool, ddi::CommandListType::Commands,
                           ddi::CommandListEngines::Copy);
    CopyWhole(list, whole, source);
    CopyRegion(list, {region, 0}, {}, {source, 0});
    RunAndCompare(list);
}

// The model does not support a third plane. These two textures are tiles of 64 KiB without gaps, so all of
// their memory can be compared.
TEST_F(TextureCopies, OfOpaqueVideoTakeAllPlanes) {
    using Memory = std::array<u8, 512 * 256 * 2>;
    const TextureShape shape{Format::Opaque420, 512, 256, 1, 1, Large};
    ModelResource &source = NewTexture(shape), &copy = NewTexture(shape);
    const CommandList list = NewList();
    CopyWhole(list, copy, source);
    EXPECT_EQ(Run(list).draws.size(), 3u);
    EXPECT_TRUE(Load<Memory>(copy.resource.GpuAddress()) == Load<Memory>(source.resource.GpuAddress()));
}

TEST_F(TextureCopies, WriteNothingOutsideTheirRegions) {
    ModelResource &to = NewTexture({Format::R32_UINT, 10, 10, 2}),
                  &from = NewTexture({Format::R32_UINT, 20, 6, 2});
    const CommandList list = NewList();
    CopyRegion(list, {to, 0}, {7, 2, 0}, {from, 0}, ddi::Box{1, 1, 0, 500, 500, 5});
    CopyRegion(list, {to, 1}, {10, 0, 0}, {from, 0});
    CopyRegion(list, {to, 0}, {0, 0, 1}, {from, 0});
    CopyRegion(list, {to, 1}, {~0u, 0, 0}, {from, 0}, ddi::Box{2, 0, 0, 9, 1, 1});
    CopyRegion(list, {to, 1}, {}, {from, 0}, ddi::Box{5, 0, 0, 4, 1, 1});
    CopyRegion(list, {to, 1}, {}, {from, 0}, ddi::Box{0, 6, 0, 4, 9, 1});
    RunAndCompare(list);
    EXPECT_EQ(PieceSizes(), (Sizes{{3, 5, 4}}));
}

TEST_F(TextureCopies, ThatCannotBeMadeAreRefused) {
    ModelResource &texture = NewTexture({Format::R32_UINT, 8, 8}),
                  &narrow = NewTexture({Format::R16_UINT, 8, 8}),
                  &sampled = NewTexture({Format::R32_UINT, 8, 8, 1, 1, Any, Target, 4}),
                  &buffer = NewBuffer(256);
    const ddi::Footprint fits{Format::R32_UINT, 8, 8, 1, 32}, overlaps{Format::R32_UINT, 8, 8, 1, 0},
        unknown{Format{120}, 8, 8, 1, 32};
    constexpr ddi::CopyKind Subresource{ddi::CopyKind::Subresource};
    const struct {
        ddi::BufferPlacement place;
        ddi::CopyKind kind;
    } others[] = {
        {{narrow.Handle(), 0}, Subresource},    {{sampled.Handle(), 0}, Subresource},
        {{texture.Handle(), 1}, Subresource},   {{nullptr, 0}, Subresource},
        {{buffer.Handle(), 4}, {1, &fits}},     {{buffer.Handle(), ~u64{0}}, {1, &fits}},
        {{buffer.Handle(), 0}, {1, &overlaps}}, {{buffer.Handle(), 0}, {1, &unknown}},
        {{buffer.Handle(), 0}, {1, nullptr}},   {{buffer.Handle(), 0}, {2, &fits}},
        {{texture.Handle(), 0}, {1, &fits}},
    };
    const ddi::BufferPlacement own{texture.Handle(), 0};
    const CommandList list = NewList();
    for (const auto& other : others) {
        list.Call(slot::CopyTextureRegion, &own, Subresource, 0, 0, 0, &other.place, other.kind, nullptr);
        list.Call(slot::CopyTextureRegion, &other.place, other.kind, 0, 0, 0, &own, Subresource, nullptr);
        EXPECT_EQ(list.TakeErrors(), std::vector(2, E_INVALIDARG)) << &other - others;
    }
    for (ModelResource* other : {&narrow, &sampled, &buffer})
        list.Call(slot::ResourceCopy, texture.Handle(), other->Handle());
    EXPECT_EQ(list.TakeErrors(), std::vector(3, E_INVALIDARG));
    RunAndCompare(list);
}

// These copies need more binding tables than one chunk of the state heap holds.
TEST_F(TextureCopies, CopyAllOfThousandsOfSlices) {
    for (const TextureShape& shape : {TextureShape{Format::R8_UINT, 2, 1, 2048, 12, Rows}.AsVolume(),
                                      TextureShape{Format::R8_UINT, 3, 2, 2048, 12, Large}.AsVolume(),
                                      TextureShape{Format::R32_UINT, 3, 2, 2048, 2}}) {
        resources.clear();
        const CommandList list = NewList();
        CopyWhole(list, NewTexture(shape), NewTexture(shape));
        RunAndCompare(list);
        EXPECT_GE(runtime.kernel.gpu.draws.size(), 4095u);
    }
}

}  // namespace
}  // namespace sim

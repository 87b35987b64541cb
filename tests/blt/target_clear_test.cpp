#include "sim/slots.h"
#include "tests/blt/model_test.h"
#include "tests/model_targets.h"
#include "tests/target_views.h"

namespace sim {
namespace {

using ddi::ClearFlags;
using ddi::ResourceDimension;
using State = ddi::ResourceState;
using Rects = std::vector<ddi::Rect>;
using TargetClears = ModelTest;

constexpr u32 Target = ResourceFlags::RenderTarget, Depth = ResourceFlags::DepthStencil;

// Clears of the whole view; of rectangles inside it, partly and wholly outside, and inverted; and of nothing.
const Rects Places[] = {{},
                        {{1, 0, 3, 2}, {-7, -7, 1, 1}, {5, 3, 99999, 99999}, {300, 0, 400, 9}, {4, 4, 2, 2}},
                        {{-9, 0, 0, 9}}};

TEST_F(TargetClears, WriteTheirRectanglesInTheirSlices) {
    const struct {
        TextureShape shape;
        ddi::TextureTarget view;
    } cases[] = {
        {{Format::B8G8R8A8_UNORM_SRGB, 70, 40, 2, 3, 0, Target}, {0, 0, 2}},
        {{Format::R16G16B16A16_SINT, 70, 40, 4, 3, 0, Target}, {2, 1, 2}},
        {{Format::R32G32B32A32_FLOAT, 70, 40, 1, 7, TextureLayout::Standard64K, Target}, {3, 0, 1}},
        {{Format::R8_UINT, 33, 9, 1, 1, TextureLayout::RowMajor, Target}, {0, 0, 1}},
        {{Format::R10G10B10A2_UNORM, 20, 9, 3, 1, 0, Target, 8}, {0, 1, 1}},
        {TextureShape{Format::R16_FLOAT, 40, 20, 20, 2, 0, Target}.AsVolume(), {1, 2, 7}},
        {TextureShape{Format::R32_UINT, 99, 1, 3, 2, 0, Target}.As(ResourceDimension::Texture1D), {1, 1, 2}},
    };
    for (const Rects& rects : Places) {
        resources.clear();
        const CommandList list = NewList();
        for (const auto& [shape, view] : cases) {
            ModelResource& texture = NewTexture(shape);
            const bool isInteger = shape.format == Format::R16G16B16A16_SINT;
            ClearTarget(app->device, list, texture, view, {1, isInteger ? -3 : 0.25f, 0, 2}, rects);
            Transition(list, texture.resource, State::RenderTarget, State::Common);
        }
        RunAndCompare(list);
    }
}

// Each list has nothing but a clear, and reuses the memory of the one before it.
TEST_F(TargetClears, UseTheRectanglesOfTheirOwnList) {
    ModelResource &target = NewTexture({Format::R32_UINT, 70, 40, 1, 1, 0, Target}),
                  &other = NewTexture({Format::R8G8B8A8_UNORM, 33, 9, 1, 1, 0, Target});
    const CommandList list = NewList();
    for (i32 i = 0; i < 4; ++i) {
        ClearTarget(app->device, list, i % 2 == 0 ? target : other, {0, 0, 1}, {1}, {{i, 0, 2 * i + 1, 3}});
        Run(list);
        app->allocator.Reset();
        list.Reset(app->pool);
    }
    ExpectModels();
}

TEST_F(TargetClears, OfBuffersCountElements) {
    ModelResource& buffer = NewBuffer(8192);
    const ddi::RenderTargetViewDescription view{.resource = buffer.Handle(),
                                                .format = Format::R32_FLOAT,
                                                .dimension = ddi::ViewDimension::Buffer,
                                                .buffer = {.firstElement = 4, .elementCount = 1000}};
    alignas(8) u8 descriptor[128];
    app->device.Call(slot::CreateRenderTargetView, &view, reinterpret_cast<u64>(descriptor));
    const f32 color[4] = {1.5f};
    const CommandList list = NewList();
    list.Call(slot::ClearRenderTargetView, reinterpret_cast<u64>(descriptor), color, 0, nullptr);
    for (u32 i = 4; i < 1004; ++i) base::Store<f32>(buffer[0].At(4 * i), 0, color[0]);
    RunAndCompare(list);
}

TEST_F(TargetClears, OfDepthAndStencilLeaveTheOtherAlone) {
    constexpr ddi::ClearValue Fast{.channels = {0.5f}};
    const struct {
        TextureShape shape;
        ddi::TextureTarget view;
    } cases[] = {
        {{Format::D24_UNORM_S8_UINT, 37, 21, 4, 3, 0, Depth}, {1, 1, 2}},
        {{Format::D32_FLOAT, 33, 21, 2, 3, 0, Depth}, {2, 0, 2}},
        {{Format::D32_FLOAT_S8X24_UINT, 13, 9, 2, 1, 0, Depth, 2}, {0, 1, 1}},
        {{Format::D24_UNORM_S8_UINT, 13, 9, 1, 1, 0, Depth, 16}, {0, 0, 1}},
        {{Format::D16_UNORM, 70, 40, 1, 5, TextureLayout::Undefined64K, Depth}, {2, 0, 1}},
    };
    for (const Rects& rects : Places) {
        for (const u32 flags :
             {ClearFlags::Depth, ClearFlags::Stencil, ClearFlags::Depth | ClearFlags::Stencil}) {
            resources.clear();
            const CommandList list = NewList();
            for (const auto& [shape, view] : cases) {
                for (const f32 depth : {0.5f, 0.50001f}) {
                    ModelResource& texture = NewTexture(shape, &Fast);
                    ClearDepth(app->device, list, texture, view, flags, depth, 0xA7, rects);
                    Transition(list, texture.resource, State::DepthWrite, State::Common);
                }
            }
            RunAndCompare(list);
        }
    }
}

TEST_F(TargetClears, CopiesReadAFastDepthClearThroughTheHierarchy) {
    constexpr ddi::ClearValue Fast{.channels = {0.5f}};
    const CommandList list = NewList();
    for (const Format format : {Format::D16_UNORM, Format::D32_FLOAT}) {
        const TextureShape shape{format, 32, 8, 2, 2, 0, Depth};
        ModelResource &source = NewTexture(shape, &Fast), &copy = NewTexture(shape);
        ClearDepth(app->device, list, source, {1, 1, 1}, ClearFlags::Depth, 0.5f, 0);
        Transition(list, source.resource, State::DepthWrite, State::CopySource);
        CopyWhole(list, copy, source);
        Transition(list, source.resource, State::CopySource, State::Common);
    }
    RunAndCompare(list);
}

// These clears need more binding tables than one chunk of the state heap holds.
TEST_F(TargetClears, ReachAllOf2048Slices) {
    ModelResource& target = NewTexture({Format::R32_UINT, 2, 2, 2048, 1, 0, Target});
    ModelResource& depth = NewTexture({Format::D16_UNORM, 2, 2, 2048, 1, 0, Depth});
    const CommandList list = NewList();
    ClearTarget(app->device, list, target, {0, 0, 2048}, {7});
    ClearTarget(app->device, list, target, {0, 1, 2047}, {9}, {{1, 1, 2, 2}});
    Transition(list, target.resource, State::RenderTarget, State::Common);
    ClearDepth(app->device, list, depth, {0, 0, 2048}, ClearFlags::Depth, 1, 0);
    Transition(list, depth.resource, State::DepthWrite, State::Common);
    RunAndCompare(list);
}

TEST_F(TargetClears, OfNullViewsRecordNothing) {
    alignas(8) u8 descriptor[256];
    const auto handle = reinterpret_cast<u64>(descriptor);
    const ddi::RenderTargetViewDescription target{.dimension = ddi::ViewDimension::Texture2D};
    const ddi::DepthStencilViewDescription depth{.dimension = ddi::ViewDimension::Texture2D};
    const f32 color[4]{};
    const CommandList list = NewList();
    app->device.Call(slot::CreateRenderTargetView, &target, handle);
    list.Call(slot::ClearRenderTargetView, handle, color, 0, nullptr);
    app->device.Call(slot::CreateDepthStencilView, &depth, handle);
    list.Call(slot::ClearDepthStencilView, handle, ClearFlags::Depth, 0, 0, 0, nullptr);
    EXPECT_THAT(Run(list).draws, testing::IsEmpty());
}

}  // namespace
}  // namespace sim

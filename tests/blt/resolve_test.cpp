#include "blt/resolve.h"

#include "blt/resolve_kernels.h"
#include "cmdlist/transfer/recorder.h"
#include "resources/resource.h"
#include "sim/slots.h"
#include "tests/blt/model_test.h"
#include "tests/model_targets.h"

namespace sim {
namespace {

using ddi::ResolveMode;
using Resolves = ModelTest;

constexpr u32 Target = ResourceFlags::RenderTarget, Depth = ResourceFlags::DepthStencil;

TEST_F(Resolves, WorkInEveryModeWholeAndByRegion) {
    const struct {
        Format texture;
        Format resolve;
        u32 flags;
        u32 samples;
        u32 plane = 0;
    } cases[] = {
        {Format::R8G8B8A8_TYPELESS, Format::R8G8B8A8_UNORM_SRGB, Target, 4},
        {Format::R16G16_SNORM, Format::R16G16_SNORM, Target, 2},
        {Format::R11G11B10_FLOAT, Format::R11G11B10_FLOAT, Target, 8},
        {Format::R32_UINT, Format::R32_UINT, Target, 16},
        {Format::R8G8_SINT, Format::R8G8_SINT, Target, 4},
        {Format::D16_UNORM, Format::R16_UNORM, Depth, 8},
        {Format::D24_UNORM_S8_UINT, Format::R24_UNORM_X8_TYPELESS, Depth, 4},
        {Format::D24_UNORM_S8_UINT, Format::D24_UNORM_S8_UINT, Depth, 2},
        {Format::D24_UNORM_S8_UINT, Format::X24_TYPELESS_G8_UINT, Depth, 16, 1},
        {Format::D32_FLOAT_S8X24_UINT, Format::R32_FLOAT_X8X24_TYPELESS, Depth, 4},
        {Format::D32_FLOAT_S8X24_UINT, Format::D32_FLOAT_S8X24_UINT, Depth, 2},
        {Format::D24_UNORM_S8_UINT, Format::D24_UNORM_S8_UINT, Depth, 8, 1},
        {Format::D32_FLOAT_S8X24_UINT, Format::X32_TYPELESS_G8X24_UINT, Depth, 4, 1},
        {Format::D32_FLOAT_S8X24_UINT, Format::D32_FLOAT_S8X24_UINT, Depth, 4, 1},
    };
    for (const auto& [texture, format, flags, samples, plane] : cases) {
        SCOPED_TRACE(static_cast<u32>(format));
        resources.clear();
        ModelResource& source = NewTexture({texture, 9, 5, 2, 1, 0, flags, samples});
        ModelResource& to = NewTexture({texture, 18, 10, 3, 2, 0, flags});
        const u32 from = source.Index(0, 1, plane);
        const CommandList list = NewList();
        ResolveSamples(list, {to, to.Index(1, 0, plane), source, from, format});
        ResolveSamples(list, {to, to.Index(1, 1, plane), source, source.Index(0, 0, plane), format,
                              ResolveMode::Minimum});
        ResolveSamples(
            list,
            {to, to.Index(0, 1, plane), source, from, format, ResolveMode::Maximum, {{2, 1, 7, 4}}, 11, 6});
        ResolveSamples(
            list,
            {to, to.Index(0, 2, plane), source, from, format, ResolveMode::Average, {{3, 2, 99, 99}}, 14, 1});
        RunAndCompare(list);
    }
}

TEST_F(Resolves, ComputeTheRightValues) {
    const struct {
        Format format;
        ResolveMode mode;
        std::array<u32, 2> samples;
        u32 pixel;
    } cases[] = {
        {Format::R8G8B8A8_UNORM, ResolveMode::Average, {0x00FE1000, 0xFE0030FE}, 0x7F7F207F},
        {Format::R8G8B8A8_UNORM_SRGB, ResolveMode::Average, {0x00FF0000, 0xFE0000FF}, 0x7FBC00BC},
        {Format::R8G8B8A8_SINT, ResolveMode::Minimum, {0x80017F02, 0x01FF0003}, 0x80FF0002},
        {Format::R8G8B8A8_UINT, ResolveMode::Maximum, {0x80017F02, 0x01FF0003}, 0x80FF7F03},
        {Format::R32_FLOAT, ResolveMode::Maximum, {0xBF800000, 0xC0000000}, 0xBF800000},
    };
    for (const auto& [format, mode, samples, pixel] : cases) {
        ModelResource &source = NewTexture({format, 1, 1, 1, 1, 0, Target, 2}),
                      &to = NewTexture({format, 1, 1});
        const CommandList list = NewList();
        ResolveSamples(list, {to, 0, source, 0, format, mode});
        Run(list);
        for (const u32 sample : {0, 1})
            runtime.kernel.Store<u32>(Piece(0).Source().AddressOf(0, 0, 0, sample), samples[sample]);
        app->Execute({&list});
        EXPECT_EQ(Load<u32>(to.resource.GpuAddress()), pixel);
    }
}

// The entries resolve only one region of one slice, so the test calls the builder itself. The list `meant`
// never runs: its calls update the model.
TEST_F(Resolves, OfSeveralRegionsTakeEachOfTheirSlices) {
    using BRIVO::ObjectFromHandle;
    constexpr Format Color = Format::R32_UINT;
    constexpr auto R32Uint = BRIVO::GpuFormat::R32_UINT;
    ModelResource& source = NewTexture({Color, 9, 5, 3, 1, 0, Target, 4});
    ModelResource& to = NewTexture({Color, 18, 10, 3, 2});
    const BRIVO::ResolveRegion regions[] = {{{10, 6, 13, 8}, {1, 2, 4, 4}, 0, 1, 0, 2},
                                            {{0, 1, 9, 5}, {0, 0, 9, 4}, 1, 0, 2, 1}};
    const CommandList list = NewList(), meant = NewList();
    auto package = BeginBuiltIn(ObjectFromHandle<BRIVO::CommandList>(list.Handle()));
    BuildResolveKernelArgs({.destination = {ObjectFromHandle<BRIVO::Resource>(to.Handle()), R32Uint},
                            .source = {ObjectFromHandle<BRIVO::Resource>(source.Handle()), R32Uint},
                            .regions = regions,
                            .resolvesStencil = false,
                            .regionGiven = true,
                            .kernel = SelectIntegerResolveKernel(4, BRIVO::ResolveOperation::Maximum,
                                                                 BRIVO::DispatchWidthCode::Pixels16)},
                           package);
    for (const u32 slice : {0, 1}) {
        ResolveSamples(
            meant,
            {to, to.Index(0, 1 + slice), source, slice, Color, ResolveMode::Maximum, {{1, 2, 4, 4}}, 10, 6});
    }
    ResolveSamples(meant, {to, to.Index(1, 0), source, 2, Color, ResolveMode::Maximum, {{0, 0, 9, 4}}, 0, 1});
    RunAndCompare(list);
}

TEST_F(Resolves, OfSingleSamplesAndDecompressionsAreCopies) {
    const CommandList list = NewList();
    for (const u32 samples : {1, 4}) {
        const TextureShape shape{Format::R8G8B8A8_UNORM, 20, 20, 2, 1, 0, Target, samples};
        ModelResource &to = NewTexture(shape), &source = NewTexture(shape);
        const ResolveMode mode = samples == 1 ? ResolveMode::Maximum : ResolveMode::Decompress;
        ResolveSamples(list, {to, 0, source, 1, shape.format, mode});
        ResolveSamples(list, {to, 1, source, 0, shape.format, mode, {{1, 2, 9, 30}}, 3, 1});
    }
    RunAndCompare(list);
}

TEST_F(Resolves, ADecompressionOfDepthOrStencilCopiesThePlaneOfTheSubresource) {
    for (const Format format : {Format::D24_UNORM_S8_UINT, Format::D32_FLOAT_S8X24_UINT}) {
        for (const u32 plane : {0, 1}) {
            resources.clear();
            const TextureShape shape{format, 20, 12, 1, 1, 0, Depth, 4};
            ModelResource &to = NewTexture(shape), &source = NewTexture(shape);
            const CommandList list = NewList();
            ResolveSamples(list, {to, plane, source, plane, format, ResolveMode::Decompress});
            RunAndCompare(list);
        }
    }
}

TEST_F(Resolves, ADecompressionReadsInTheFormatOfItsCall) {
    constexpr u32 R16G16Unorm = 0x0CC;
    const TextureShape shape{Format::R16G16_TYPELESS, 8, 8, 1, 1, 0, Target, 4};
    ModelResource &to = NewTexture(shape), &source = NewTexture(shape);
    const CommandList list = NewList();
    ResolveSamples(list, {to, 0, source, 0, Format::R16G16_UNORM, ResolveMode::Decompress});
    RunAndCompare(list);
    EXPECT_EQ(Piece(0).Source().FormatCode(), R16G16Unorm);
    EXPECT_EQ(Piece(0).Target().FormatCode(), R16G16Unorm);
    EXPECT_THAT(Flushes(), testing::ElementsAre(0xC0C, 0x105021, 0x10, 0xC0C, 0x105021, 0x10));
}

TEST_F(Resolves, ThatCannotBeMadeWriteNothing) {
    ModelResource& source = NewTexture({Format::R8G8B8A8_TYPELESS, 8, 8, 1, 1, 0, Target, 4});
    ModelResource& to = NewTexture({Format::R8G8B8A8_TYPELESS, 8, 8});
    ModelResource& narrow = NewTexture({Format::R8_UNORM, 8, 8});
    const CommandList list = NewList();
    const auto resolve = [&](slot::Handle destination, Format format, ResolveMode mode = ResolveMode::Average,
                             u32 x = 0) {
        list.Call(slot::ResourceResolveSubresourceRegion, destination, 0, x, 0, source.Handle(), 0, nullptr,
                  format, mode);
    };
    for (const Format format : {Format::R8G8B8A8_UINT, Format::R32G32B32A32_FLOAT,
                                Format::X24_TYPELESS_G8_UINT, Format::Unknown, static_cast<Format>(999)})
        resolve(to.Handle(), format);
    resolve(to.Handle(), Format::R8G8B8A8_UNORM, ResolveMode::EncodeFeedback);
    resolve(to.Handle(), Format::R8G8B8A8_UNORM, ResolveMode::Average, ~0u);
    for (ModelResource* destination : {&narrow, &source, &NewBuffer(256)})
        resolve(destination->Handle(), Format::R8G8B8A8_UNORM);
    resolve(nullptr, Format::R8G8B8A8_UNORM);
    EXPECT_THAT(list.TakeErrors(), testing::ElementsAre(E_INVALIDARG));
    RunAndCompare(list);
}

}  // namespace
}  // namespace sim

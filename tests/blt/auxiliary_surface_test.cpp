#include "resources/resource.h"
#include "sim/slots.h"
#include "tests/blt/model_test.h"
#include "tests/model_targets.h"
#include "tests/scene.h"
#include "tests/target_views.h"

// A texture has the same contents whether or not it is accessed through its auxiliary surfaces.

namespace sim {
namespace {

using ddi::ClearFlags;
using State = ddi::ResourceState;

constexpr u32 Target = ResourceFlags::RenderTarget, Depth = ResourceFlags::DepthStencil;

class AuxiliarySurfaces : public ModelTest {
  protected:
    // Clears a whole mip, so that the driver can use a fast clear.
    void Clear(const CommandList& list, ModelResource& texture, u32 mip = 0) {
        const ddi::TextureTarget all{mip, 0, texture.Description().depthOrArraySize};
        if (IsDepth(texture)) return ClearDepth(app->device, list, texture, all, ClearFlags::Depth, 1, 0);
        ClearTarget(app->device, list, texture, all, {1, 0, 1, 0});
    }
    void ClearInHalves(const CommandList& list, ModelResource& texture, u32 mip) {
        if (IsDepth(texture)) return Clear(list, texture, mip);
        const auto right = static_cast<i32>(texture[mip].width),
                   bottom = static_cast<i32>(texture[mip].height);
        ClearTarget(app->device, list, texture, {mip, 0, texture.Description().depthOrArraySize},
                    {1, 0, 1, 0}, {{0, 0, right / 2, bottom}, {right / 2, 0, right, bottom}});
    }
    static void Discard(const CommandList& list, const ModelResource& texture, u32 subresource) {
        const ddi::DiscardRegion region{0, nullptr, subresource, 1};
        list.Call(slot::DiscardResource, texture.Handle(), &region);
    }
    // The driver's own object behind the handle.
    static const BRIVO::Resource& DriverObject(const ModelResource& texture) {
        return BRIVO::ObjectFromHandle<BRIVO::Resource>(texture.Handle());
    }
    static bool IsDepth(const ModelResource& texture) { return (texture.Description().flags & Depth) != 0; }
    static u32 DrawnState(const ModelResource& texture) {
        return IsDepth(texture) ? State::DepthWrite : State::RenderTarget;
    }

    // Compares all contents, both in memory and read through copies.
    void ExpectContents(const char* when) {
        EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
        for (ModelResource& resource : resources) {
            EXPECT_EQ(resource.FirstDifference(), "") << when;
            EXPECT_EQ(ReadBackDifference(*app, resource), "") << when;
        }
    }
};

constexpr TextureShape Cleared[] = {{Format::D32_FLOAT, 40, 24, 2, 2, 0, Depth},
                                    {Format::D16_UNORM, 40, 24, 2, 2, 0, Depth},
                                    {Format::D24_UNORM_S8_UINT, 40, 24, 1, 1, 0, Depth},
                                    {Format::R8G8B8A8_UNORM, 40, 24, 2, 2, 0, Target},
                                    {Format::R16G16_UNORM, 40, 24, 2, 2, 0, Target}};

TEST_F(AuxiliarySurfaces, KeepNoFastClearThatWasOverwritten) {
    enum Writer { Copy, WholeCopy, Resolve, CopyQueue };
    for (const TextureShape& shape : Cleared) {
        for (const Writer writer : {Copy, WholeCopy, Resolve, CopyQueue}) {
            SCOPED_TRACE(testing::Message() << static_cast<u32>(shape.format) << ", writer " << writer);
            resources.clear();
            TextureShape samples = shape;
            samples.samples = 4, samples.mips = 1;
            ModelResource &texture = NewTexture(shape),
                          &source = NewTexture(writer == Resolve ? samples : shape);
            // Lists for the copy engine find their textures in the common state, and leave them there.
            const u32 written = writer == CopyQueue ? State::Common
                                : writer == Resolve ? State::ResolveDestination
                                                    : State::CopyDestination;
            const CommandList clear = NewList();
            Clear(clear, texture);
            Transition(clear, texture.resource, DrawnState(texture), written);
            const CommandList write(
                app->device, app->pool, ddi::CommandListType::Commands,
                writer == CopyQueue ? ddi::CommandListEngines::Copy : ddi::CommandListEngines::Graphics);
            if (writer == Resolve) {
                ResolveSamples(write, {texture, 0, source, 0, shape.format});
            } else if (writer == WholeCopy) {
                CopyWhole(write, texture, source);
            } else {
                CopyRegion(write, {texture, 0}, {3, 2, 0}, {source, 0}, ddi::Box{0, 0, 0, 30, 20, 1});
            }
            if (writer != CopyQueue) Transition(write, texture.resource, written, State::Common);
            Run({&clear, &write});
            ExpectContents("written");

            const CommandList use = NewList();
            Transition(use, texture.resource, State::Common, DrawnState(texture));
            Transition(use, texture.resource, DrawnState(texture), State::Common);
            Run(use);
            ExpectContents("used again");
        }
    }
}

TEST_F(AuxiliarySurfaces, OfPlacedTexturesIgnoreEarlierUsesOfTheirMemory) {
    enum First { Copy, WholeCopy, Discard, CopyQueue };
    const Resource buffer(app->device, DescribeBuffer(1 << 20));
    for (const TextureShape& shape : Cleared) {
        for (const First first : {Copy, WholeCopy, Discard, CopyQueue}) {
            SCOPED_TRACE(testing::Message() << static_cast<u32>(shape.format) << ", first " << first);
            resources.clear();
            {
                ModelResource former(app->device, shape.Description(), random, buffer, 1 << 16);
                const CommandList list = NewList();
                Clear(list, former);
                Run(list);
            }
            ModelResource& texture =
                resources.emplace_back(app->device, shape.Description(), random, buffer, 1 << 16);
            ModelResource& source = NewTexture(shape);
            const CommandList list(
                app->device, app->pool, ddi::CommandListType::Commands,
                first == CopyQueue ? ddi::CommandListEngines::Copy : ddi::CommandListEngines::Graphics);
            if (first == Discard) {
                list.Call(slot::DiscardResource, texture.Handle(), nullptr);
            } else if (first == WholeCopy) {
                CopyWhole(list, texture, source);
            } else {
                for (u32 i = 0; i < texture.subresources.size(); ++i)
                    CopyRegion(list, {texture, i}, {}, {source, i});
            }
            const u32 drawn = DrawnState(texture);
            const u32 filled = first == CopyQueue ? State::Common
                               : first == Discard ? drawn
                                                  : State::CopyDestination;
            Run(list);
            if (filled == State::Common) ExpectContents("filled");
            const CommandList use = NewList();
            if (filled != drawn) Transition(use, texture.resource, filled, drawn);
            Transition(use, texture.resource, drawn, State::Common);
            const std::size_t resolves = Run(use).draws.size();
            if (first != Discard || IsDepth(texture)) {
                ExpectContents("in the end");
            } else if (!DriverObject(texture).HasAuxiliary(BRIVO::AuxMask::Lossless)) {
                EXPECT_EQ(resolves, 0u) << "although the contents were discarded";
            }
        }
    }
}

// Subresources become valid one after the other. Until then no resolve may rely on their auxiliary surfaces.
// Committed textures, too, can get memory that was not cleared.
TEST_F(AuxiliarySurfaces, MayHaveAnyInitialContent) {
    using BRIVO::AuxSurface;
    const ModelResource memory(app->device, DescribeBuffer(1 << 18), random);
    for (const TextureShape& shape : Cleared) {
        for (const bool isPlaced : {true, false}) {
            SCOPED_TRACE(testing::Message() << static_cast<u32>(shape.format) << ", placed " << isPlaced);
            resources.clear();
            ModelResource& texture = isPlaced ? resources.emplace_back(app->device, shape.Description(),
                                                                       random, memory.resource, 0)
                                              : NewTexture(shape);
            for (const u32 i :
                 {AuxSurface::HierarchicalDepth, AuxSurface::Compression, AuxSurface::ClearColor}) {
                const BRIVO::ResourceAllocation& surface = DriverObject(texture).Auxiliary(i);
                const std::vector<u8> garbage(surface.size, 0x5A);
                if (!garbage.empty())
                    runtime.kernel.Write(surface.gpuAddress, garbage.data(), garbage.size());
            }
            const CommandList list = NewList();
            for (u32 i = 0; i < texture.subresources.size(); ++i) Discard(list, texture, i);
            for (u32 mip = 0; mip < shape.mips; ++mip) ClearInHalves(list, texture, mip);
            Transition(list, texture.resource, DrawnState(texture), State::Common);
            Run(list);
            ExpectContents("cleared");
        }
    }
}

// Shaders keep reading the first slice without a barrier.
TEST_F(AuxiliarySurfaces, DiscardingASliceKeepsTheOthersReadable) {
    ModelResource& texture = NewTexture({Format::R16G16_UNORM, 64, 64, 2, 1, 0, Target});
    const PixelSurface first(DriverObject(texture).ViewState().dwords, PixelSurface::Use::Source);
    Gpu& gpu = runtime.kernel.gpu;
    u32 reads = 0;
    gpu.onDraw = [&, draw = gpu.onDraw](const Draw& drawn) {
        draw(drawn);
        if (RectangleDraw::Is(drawn)) return;
        std::vector<u8> row(first.Width() * first.ElementSize());
        first.Read(gpu.memory.Through(Cache::Textures), {0, 0}, row);
        ++reads;
    };
    const Scene scene(*app);
    const CommandList list = NewList();
    ClearTarget(app->device, list, texture, {0, 0, 1}, {1, 0, 1, 0});
    Transition(list, texture.resource, State::RenderTarget, State::PixelShaderResource, 0);
    scene.Bind(list);
    list.Call(slot::DrawInstanced, 3, 1, 0, 0);
    Discard(list, texture, 1);
    list.Call(slot::DrawInstanced, 3, 1, 0, 0);
    Run(list);
    EXPECT_EQ(reads, 2u);
}

// Another device that opens a shared texture writes it without its compression.
TEST_F(AuxiliarySurfaces, OfDiscardedTexturesDoNotHideWritesOfOtherDevices) {
    const TextureShape shape{Format::R16G16_UNORM, 40, 24, 2, 1, 0, Target};
    for (const bool isWhole : {false, true}) {
        SCOPED_TRACE(isWhole);
        resources.clear();
        ModelResource &texture = NewTexture(shape), &source = NewTexture(shape);
        const Resource opened(app->device, texture.resource);
        const CommandList list = NewList(), others = NewList();
        ClearInHalves(list, texture, 0);
        isWhole ? list.Call(slot::DiscardResource, texture.Handle(), nullptr) : Discard(list, texture, 0);
        Transition(list, texture.resource, State::RenderTarget, State::Common);
        others.Call(slot::ResourceCopy, opened.Handle(), source.Handle());
        Run(list);
        Run(others);
        for (const u32 slice : {0, 1}) texture[slice].bytes = source[slice].bytes;
        ExpectContents("written by others");
    }
}

TEST_F(AuxiliarySurfaces, SupportViewsInAllFormatsOfTheirTexture) {
    constexpr Format None = Format::Unknown, Unorm = Format::R8G8B8A8_UNORM,
                     Srgb = Format::R8G8B8A8_UNORM_SRGB, Typeless = Format::R8G8B8A8_TYPELESS;
    const struct {
        Format texture, clearValue, first, second;
    } cases[] = {{Unorm, None, Srgb, Unorm},
                 {Unorm, None, Unorm, Srgb},
                 {Unorm, Srgb, Srgb, Unorm},
                 {Typeless, None, Unorm, Srgb},
                 {Typeless, Srgb, Srgb, Unorm},
                 {Typeless, Unorm, Srgb, Unorm},
                 {Format::R16G16_TYPELESS, Format::R16G16_UNORM, Format::R16G16_UNORM, Format::R16G16_SINT}};
    const CommandList list = NewList();
    for (const auto& [texture, clearValue, first, second] : cases) {
        const ddi::ClearValue value{clearValue, {0.5f, 0.5f, 0.5f, 0.5f}};
        ModelResource& target =
            NewTexture({texture, 40, 24, 2, 1, 0, Target}, clearValue != None ? &value : nullptr);
        ClearTarget(app->device, list, target, {0, 0, 2}, {0.5f, 0.5f, 0.5f, 0.5f}, {}, first);
        ClearTarget(app->device, list, target, {0, 1, 1}, {1, 0, 1, 0}, {{3, 2, 4, 3}}, second);
        Transition(list, target.resource, State::RenderTarget, State::Common);
    }
    Run(list);
    ExpectContents("resolved");
}

// The view is already bound when the clear comes.
TEST_F(AuxiliarySurfaces, DrawsThroughAnotherFormatKeepWhatWasCleared) {
    const Scene scene(*app);
    ModelResource& target = NewTexture({Format::R8G8B8A8_UNORM, 40, 24, 1, 1, 0, Target});
    alignas(8) u8 descriptor[128];
    const auto handle = reinterpret_cast<u64>(descriptor);
    const ddi::RenderTargetViewDescription view{.resource = target.Handle(),
                                                .format = Format::R8G8B8A8_UNORM_SRGB,
                                                .dimension = ddi::ViewDimension::Texture2D,
                                                .texture = {0, 0, 1}};
    app->device.Call(slot::CreateRenderTargetView, &view, handle);
    const CommandList list = NewList();
    scene.Bind(list);
    list.Call(slot::OmSetRenderTargets, 1, &handle, false, nullptr);
    for (const f32 color : {0.25f, 0.5f}) {
        ClearTarget(app->device, list, target, {0, 0, 1}, {color, color, color, color});
        list.Call(slot::DrawInstanced, 3, 1, 0, 0);
    }
    Transition(list, target.resource, State::RenderTarget, State::Common);
    Run(list);
    ExpectContents("drawn to");
}

TEST_F(AuxiliarySurfaces, AFastClearResolvesNoOtherMips) {
    ModelResource& texture = NewTexture({Format::R16G16_UNORM, 40, 24, 2, 3, 0, Target});
    const CommandList list = NewList();
    ClearTarget(app->device, list, texture, {1, 0, 2}, {1, 0.25f}, {{3, 2, 9, 9}});
    ClearTarget(app->device, list, texture, {0, 0, 2}, {0.5f, 1});
    Transition(list, texture.resource, State::RenderTarget, State::CopySource);
    Transition(list, texture.resource, State::CopySource, State::Common);
    Run(list);
    ExpectContents("resolved");
}

}  // namespace
}  // namespace sim

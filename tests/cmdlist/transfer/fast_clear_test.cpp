#include "gpu/commands/hierarchical_depth.h"
#include "gpu/commands/streamer.h"
#include "resources/resource.h"
#include "sim/gpu/field_names.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/predicates.h"
#include "tests/scene.h"
#include "tests/target_views.h"

// The simulated GPU writes no pixel for a fast clear, so memory shows whether and when one was resolved.

namespace {

using ddi::ClearFlags;
using ddi::Format;
using sim::Transition;
using testing::Each;
using testing::ElementsAre;
using State = ddi::ResourceState;
using Operation = BRIVO::CmdHierDepthOperation;

constexpr u32 Width = 70, Height = 66;
constexpr std::array<f32, 4> Orange{1, 0.5f, 0, 1}, Green{0, 1, 0, 1};
constexpr u64 Old = 0x12345678, OrangeBits = 0x8000FFFF, GreenBits = 0xFFFF0000;
constexpr f32 Far = 0.75f;
constexpr u64 FarBits = 0x3F400000;

class FastClears : public sim::ApplicationTest {
  protected:
    // Two slices of two mips. The pixels of mip 0 are `Old`.
    struct Texture : sim::Resource {
        Texture(const sim::Device& device, Format format, u32 flags, u32 layout = 0)
            : Resource(device, Describe(format, flags, layout), sim::GpuMemory,
                       format == Format::R16G16_TYPELESS ? &TypedClear : &Clear) {
            if (Result() != S_OK) return;
            for (const u32 slice : {0, 1})
                sim::WriteTexels(device, *this, std::vector(Width * Height, Old), slice);
        }
        static ddi::ResourceDescription Describe(Format format, u32 flags, u32 layout) {
            ddi::ResourceDescription description = sim::DescribeTexture(format, Width, Height, flags);
            description.depthOrArraySize = description.mipCount = 2;
            description.layout = layout;
            return description;
        }
        static constexpr ddi::ClearValue Clear{.channels = {Far}}, TypedClear{Format::R16G16_UNORM, {Far}};
    };
    Texture Target(Format format = Format::R16G16_UNORM, u32 layout = 0) {
        return {app->device, format, ddi::ResourceFlags::RenderTarget, layout};
    }
    Texture Depth(Format format = Format::D32_FLOAT) {
        return {app->device, format, ddi::ResourceFlags::DepthStencil};
    }

    std::vector<u64> Pixels(const sim::Resource& texture, u32 slice) {
        return sim::ReadTexels(app->device, texture, slice);
    }
    std::array<u32, 8> RecordOf(const sim::Resource& texture) {
        return Load<std::array<u32, 8>>(
            BRIVO::ObjectFromHandle<BRIVO::Resource>(texture.Handle()).AuxStateAddress());
    }

    // Records into a new list, runs it, and returns the number of draws that were not skipped.
    template <class Record>
    std::size_t Do(Record&& record) {
        const sim::CommandList list = NewList();
        record(list);
        return Run(list).draws.size();
    }
    std::size_t Clear(const sim::TargetView& view, const std::array<f32, 4>& color,
                      const std::vector<ddi::Rect>& rects = {}) {
        return Do([&](auto& list) { sim::ClearTarget(app->device, list, view, color, rects); });
    }
    void ClearDepth(const sim::TargetView& view, f32 depth = Far, const std::vector<ddi::Rect>& rects = {}) {
        Do([&](auto& list) { sim::ClearDepth(app->device, list, view, ClearFlags::Depth, depth, 0, rects); });
    }
    std::size_t Move(const sim::Resource& texture, u32 before, u32 after,
                     u32 subresource = ddi::AllSubresources) {
        return Do([&](auto& list) { Transition(list, texture, before, after, subresource); });
    }
    void Discard(const sim::Resource& texture, const ddi::DiscardRegion* region) {
        Do([&](auto& list) { list.Call(slot::DiscardResource, texture.Handle(), region); });
    }
    ddi::PresentOutput Present(const sim::CommandList& list, const sim::Resource& texture) const {
        const ddi::PresentSource source{texture.Handle()};
        const ddi::PresentDescription description{&source, 1};
        ddi::PresentOutput output{};
        list.Call(slot::Present, app->queue.Handle(), &description, &output, nullptr, nullptr);
        return output;
    }
};

TEST_F(FastClears, LeaveMarkerAndColorAndAreResolvedOnce) {
    const struct {
        Format format;
        u32 layout;
    } textures[] = {{Format::R16G16_UNORM, ddi::TextureLayout::Unknown},
                    {Format::R16G16_TYPELESS, ddi::TextureLayout::Unknown},
                    {Format::R16G16_UNORM, ddi::TextureLayout::Standard64K}};
    for (const auto& [format, layout] : textures) {
        const Texture target = Target(format, layout);
        EXPECT_EQ(Clear({.texture = target, .format = Format::R16G16_UNORM}, Orange), 2u);
        EXPECT_THAT(RecordOf(target), ElementsAre(0xFEEDCAFE, 0, testing::_, testing::_, 0x3F800000,
                                                  0x3F000000, 0, 0x3F800000));
        EXPECT_THAT(Pixels(target, 1), Each(Old));

        EXPECT_EQ(Move(target, State::RenderTarget, State::PixelShaderResource), 2u);
        for (const u32 slice : {0, 1}) EXPECT_THAT(Pixels(target, slice), Each(OrangeBits));
        EXPECT_EQ(Move(target, State::PixelShaderResource, State::RenderTarget), 0u);
        EXPECT_EQ(Move(target, State::RenderTarget, State::CopySource), 0u);
        EXPECT_EQ(CommandsNamed("CmdDrawPrimitive").size(), 2u);
    }
}

TEST_F(FastClears, AreResolvedForReadersWithoutTheirColor) {
    const Texture target = Target();
    // Dword 6 of CmdPixelShader for the two kinds of resolve
    constexpr u32 Partial = 0x1F800042, Full = 0x1F8000C2;
    const struct {
        u32 after;
        u32 subresource;
        u32 kind;
        std::size_t draws;
    } cases[] = {{State::Common, ddi::AllSubresources, Full, 4},
                 {State::CopyDestination, ddi::AllSubresources, Partial, 2},
                 {State::ResolveDestination, ddi::AllSubresources, Partial, 2},
                 {State::ResolveSource, 2, Partial, 1}};
    for (const auto& [after, subresource, kind, draws] : cases) {
        SCOPED_TRACE(after);
        Clear({target}, Green, {{0, 0, 1, 1}, {0, 0, Width, Height}});
        Clear({target}, Orange);
        ASSERT_EQ(Move(target, State::RenderTarget, after, subresource), draws);
        EXPECT_EQ((*CommandsNamed("CmdPixelShader").back())[6], kind);
        EXPECT_THAT(Pixels(target, 1), Each(OrangeBits));
        // All subresources share one AuxStateRecord, so a barrier for a single one must not reset it.
        if (draws > 1) {
            EXPECT_THAT(Pixels(target, 0), Each(OrangeBits));
        } else {
            EXPECT_THAT(Pixels(target, 0), Each(testing::Ne(OrangeBits)));
        }
        EXPECT_EQ(RecordOf(target)[0] != 0, draws == 1);
    }
    EXPECT_EQ(Move(target, State::RenderTarget, State::Common, 4), 0u);
}

// Other queues may use other subresources, and the record, at the same time.
TEST_F(FastClears, AreResolvedWithoutAnIntermediateValueInMemory) {
    const Texture target = Target();
    Clear({target}, Orange);
    EXPECT_EQ(Move(target, State::RenderTarget, State::Common, 0), 1u);
    EXPECT_THAT(CommandsNamed("CmdRegisterStore"), testing::IsEmpty());
}

TEST_F(FastClears, NeedAllOfMip0) {
    const Texture target = Target();
    const struct {
        sim::TargetView view;
        std::vector<ddi::Rect> rects;
        bool isFast;
    } cases[] = {{{target}, {{-5, -5, 1000, 1000}}, true},
                 {{target}, {{1, 0, Width + 1, Height}}, false},
                 {{target}, {{0, 0, Width, Height - 1}}, false},
                 {{target, 0, 1}, {}, false},
                 {{target, 1}, {}, false}};
    for (const auto& [view, rects, isFast] : cases) {
        Clear(view, Orange, rects);
        EXPECT_EQ(Move(target, State::RenderTarget, State::CopySource) != 0, isFast);
    }
}

TEST_F(FastClears, KeepTheirValueAroundLaterRectangles) {
    const Texture target = Target(), depth = Depth();
    Clear({target}, Orange);
    Clear({target}, Green, {{0, 0, 1, 1}});
    Move(target, State::RenderTarget, State::Common);
    ClearDepth({depth});
    ClearDepth({depth}, 0, {{1, 0, Width + 1, Height}});
    Move(depth, State::DepthWrite, State::Common);
    EXPECT_EQ(Pixels(target, 1)[0], GreenBits);
    EXPECT_EQ(Pixels(target, 1)[1], OrangeBits);
    EXPECT_EQ(Pixels(depth, 1)[0], FarBits);
    EXPECT_EQ(Pixels(depth, 1)[1], 0u);
}

TEST_F(FastClears, AFalsePredicateSkipsClearsButNoResolve) {
    const sim::Predicates predicates(app->device);
    const Texture target = Target(), depth = Depth(), other = Depth();
    Clear({target}, Orange);
    ClearDepth({depth});
    Do([&](auto& list) {
        predicates.Set(list, false);
        sim::ClearTarget(app->device, list, {target}, Green);
        Transition(list, target, State::RenderTarget, State::Common);
        Transition(list, target, State::Common, State::RenderTarget);
        sim::ClearTarget(app->device, list, {target}, Green, {{0, 0, 9, 9}});
        for (const f32 value : {Far, 0.0f})
            sim::ClearDepth(app->device, list, {other}, ClearFlags::Depth, value, 0);
        for (const Texture* texture : {&depth, &other})
            Transition(list, *texture, State::DepthWrite, State::Common);
    });
    EXPECT_THAT(Pixels(target, 0), Each(OrangeBits));
    EXPECT_THAT(Pixels(depth, 0), Each(FarBits));
    EXPECT_THAT(Pixels(other, 0), Each(Old));
}

TEST_F(FastClears, OfDepthAreResolvedWhenItsHierarchyIsNoLongerUsed) {
    constexpr u32 Resolve = 0x10000000, Rebuild = 0x08000000, StencilPlane = 4;
    const struct {
        Format format;
        u32 before, after, subresource;
        std::vector<u32> operations;
    } cases[] = {
        {Format::D32_FLOAT, State::DepthWrite, State::CopySource, 2, {}},
        {Format::D32_FLOAT, State::DepthWrite, State::PixelShaderResource | State::DepthRead, 2, {}},
        {Format::D32_FLOAT, State::DepthWrite, State::CopyDestination, 2, {Resolve, 0}},
        {Format::D32_FLOAT,
         State::CopySource,
         State::Common,
         ~0u,
         {Resolve, Resolve, Resolve, Resolve, 0, Rebuild, Rebuild, Rebuild, Rebuild, 0}},
        {Format::D32_FLOAT, State::ResolveDestination, State::Common, 2, {Rebuild, 0}},
        {Format::D32_FLOAT, State::CopyDestination, State::Common, 2, {Rebuild, 0}},
        {Format::D32_FLOAT, State::ResolveDestination, State::DepthRead, 2, {Rebuild, 0}},
        {Format::D24_UNORM_S8_UINT, State::DepthWrite, State::CopySource, 2, {Resolve, 0}},
        {Format::D24_UNORM_S8_UINT, State::DepthWrite, State::CopySource, StencilPlane, {0, 0}},
        {Format::D24_UNORM_S8_UINT, State::Common, State::DepthWrite, StencilPlane, {}},
    };
    for (const auto& [format, before, after, subresource, operations] : cases) {
        SCOPED_TRACE(testing::Message() << before << " to " << after);
        const Texture depth = Depth(format);
        ClearDepth({depth});
        Move(depth, before, after, subresource);
        std::vector<u32> found;
        for (const auto& operation : CommandsNamed("CmdHierDepthOperation")) found.push_back((*operation)[1]);
        EXPECT_EQ(found, operations);
        EXPECT_EQ(Pixels(depth, 1).back() != Old, !operations.empty() && operations[0] == Resolve);
    }
}

TEST_F(FastClears, OfManyDepthSlicesAreResolvedWithoutMoreFlushes) {
    const auto flushesFor = [&](std::vector<u32> subresources) {
        const Texture depth = Depth();
        ClearDepth({depth});
        std::vector<ddi::ResourceBarrier> barriers;
        for (const u32 subresource : subresources)
            barriers.push_back({ddi::BarrierType::Transition, 0, depth.Handle(), subresource,
                                State::DepthWrite, State::Common});
        Do([&](auto& list) {
            list.Call(slot::ResourceBarrier, static_cast<u32>(barriers.size()), barriers.data());
        });
        EXPECT_THAT(Pixels(depth, 1), Each(FarBits));
        return Flushes();
    };
    EXPECT_EQ(flushesFor({0, 1, 2, 3}), flushesFor({ddi::AllSubresources}));
}

TEST_F(FastClears, OfDepthAreDroppedAtTheEndOfARangedBarrier) {
    const sim::Scene scene(*app);
    sim::GraphicsDescription description = sim::Scene::Description();
    description.pixel = {{.name = 2, .textureTable = offsetof(sim::SceneArguments, table)}};
    const sim::GraphicsPipeline sampling(app->device, scene.signature, description);
    const sim::ViewHeap views(app->device, 1);
    for (const u32 flags : {0u, u32{ddi::BarrierFlags::EndOnly}}) {
        const Texture depth = Depth();
        ClearDepth({depth});
        Move(depth, State::DepthWrite, State::PixelShaderResource);
        views.SetTextureToRead(0, depth, Format::R32_FLOAT);
        const ddi::ResourceBarrier barrier{ddi::BarrierType::Ranged, flags, depth.Handle()};
        Do([&](auto& list) {
            list.Call(slot::ResourceBarrier, 1, &barrier);
            scene.Bind(list);
            views.Bind(list);
            list.Call(slot::SetPipelineState, sampling.Handle());
            list.Call(slot::SetGraphicsRootDescriptorTable, sim::SceneArguments::Table, views.GpuStart());
            list.Call(slot::DrawInstanced, 3, 1, 0, 0);
        });
        Move(depth, State::PixelShaderResource, State::Common);
        // The end of a ranged barrier rebuilds the hierarchy of the first subresource.
        EXPECT_THAT(Pixels(depth, 0), Each(flags == 0 ? FarBits : Old));
        EXPECT_THAT(Pixels(depth, 1), Each(FarBits));
    }
}

// Pixels don't show lossless compression, so the test counts the draws of its resolve.
TEST_F(FastClears, EveryWriteThroughTheCompressionIsResolvedOnce) {
    constexpr Format Color = Format::R16G16_UNORM;
    constexpr u32 Subresources = 4;
    auto description = sim::DescribeTexture(Color, Width, Height, ddi::ResourceFlags::RenderTarget);
    description.sampleCount = 2;
    const sim::Resource samples(app->device, description);
    const Texture target = Target();
    const auto resolves = [&](u32 before) { return Move(target, before, State::Common); };

    EXPECT_EQ(resolves(State::UnorderedAccess), Subresources);
    EXPECT_EQ(resolves(State::CopySource), 0u);
    Do([&](auto& list) {
        list.Call(slot::ResourceResolveSubresource, target.Handle(), 0, samples.Handle(), 0, Color);
    });
    Move(target, State::ResolveDestination, State::CopySource);
    EXPECT_EQ(resolves(State::CopySource), Subresources);
    Clear({target}, Green, {{0, 0, 9, 9}});
    EXPECT_EQ(resolves(State::RenderTarget), Subresources);
    EXPECT_EQ(resolves(State::RenderTarget), 0u);
}

TEST_F(FastClears, AResolveThatTheGpuSkipsLeavesLaterWorkAlone) {
    const Texture target = Target(), other = Target();
    const std::vector<ddi::Rect> corner{{0, 0, 9, 9}};
    const std::size_t draws = Clear({other}, Green, corner);
    EXPECT_NE(draws, 0u);
    EXPECT_EQ(Do([&](auto& list) {
                  Transition(list, target, State::CopySource, State::Common);
                  sim::ClearTarget(app->device, list, {other}, Green, corner);
              }),
              draws);
}

TEST_F(FastClears, UnorderedAccessEndsTheCompressionExceptInInterface20) {
    for (const u32 interface : {ddi::Interface20, ddi::Interface30}) {
        Stop();
        app.emplace(runtime, sim::FrontEnd(), ddi::DdiVersion::Of(interface, 4));
        const Texture target = Target();
        Clear({target}, Green, {{0, 0, 9, 9}});
        EXPECT_EQ(Move(target, State::RenderTarget, State::UnorderedAccess),
                  interface == ddi::Interface20 ? 0u : 4u);
    }
}

TEST_F(FastClears, OfDepthHaveTheExpectedWords) {
    ddi::ResourceDescription description =
        sim::DescribeTexture(Format::D24_UNORM_S8_UINT, Width, Height, ddi::ResourceFlags::DepthStencil);
    description.sampleCount = 2;
    const sim::Resource depth(app->device, description, sim::GpuMemory, &Texture::Clear);
    Do([&](auto& list) {
        sim::ClearDepth(app->device, list, {depth}, ClearFlags::Depth | ClearFlags::Stencil, Far, 0x5A);
        Transition(list, depth, State::DepthWrite, State::PixelShaderResource);
    });
    const std::array<u32, 5> words[] = {{0x78520003, 0xC25A2000, 0, 0x00420046, 3},
                                        {0x78520003, 0, 0, 0, 0xFFFF},
                                        {0x78520003, 0x10002000, 0, 0x00420048, 3},
                                        {0x78520003, 0, 0, 0, 0xFFFF}};
    const auto operations = CommandsNamed("CmdHierDepthOperation");
    ASSERT_EQ(operations.size(), std::size(words));
    for (std::size_t i = 0; i < operations.size(); ++i)
        EXPECT_EQ(sim::Differences<Operation>(operations[i]->dwords, words[i]), "");
}

TEST_F(FastClears, SurviveTheDiscardOfOtherSubresources) {
    const Texture target = Target(), depth = Depth(Format::D32_FLOAT_S8X24_UINT);
    Clear({target}, Orange);
    ClearDepth({depth});
    const ddi::Rect rect{0, 0, Width, Height};
    const ddi::DiscardRegion firstSlice{0, nullptr, 0, 2}, stencil{0, nullptr, 4, ~0u},
        rectangles{1, &rect, 0, 4};
    for (const ddi::DiscardRegion* region : {&stencil, &rectangles, &firstSlice}) {
        Discard(target, region);
        Discard(depth, region);
    }
    Move(target, State::RenderTarget, State::Common);
    Move(depth, State::DepthWrite, State::Common);
    EXPECT_THAT(Pixels(target, 1), Each(OrangeBits));
    EXPECT_THAT(Pixels(depth, 1), Each(FarBits));
    EXPECT_THAT(Pixels(depth, 0), Each(Old));

    Clear({target}, Green);
    Discard(target, nullptr);
    EXPECT_THAT(RecordOf(target), ElementsAre(0, 0, testing::_, testing::_, FarBits, 0, 0, 0));
    EXPECT_EQ(Move(target, State::RenderTarget, State::Common), 0u);
}

TEST_F(FastClears, APartialDiscardChangesNeitherOtherSubresourcesNorTheRecord) {
    constexpr u32 Discarded = 2;
    const Texture target = Target(), source = Target();
    Do([&](auto& list) { list.Call(slot::ResourceCopy, target.Handle(), source.Handle()); });
    const auto record = RecordOf(target);
    ASSERT_EQ(record[1], 1u);
    const ddi::DiscardRegion firstSlice{0, nullptr, 0, Discarded};
    EXPECT_EQ(Do([&](auto& list) { list.Call(slot::DiscardResource, target.Handle(), &firstSlice); }),
              Discarded);
    EXPECT_EQ(RecordOf(target), record);
}

TEST_F(FastClears, AreResolvedByPresentIfTheGpuNeedsIt) {
    for (const bool resolves : {false, true}) {
        StartOn(sim::FrontEnd().With(sim::Switch::ResolvesAtPresent, resolves));
        const Texture target = Target();
        Clear({target}, Orange);
        Do([&](auto& list) { EXPECT_EQ(Present(list, target).addedGpuWork, resolves); });
        EXPECT_THAT(Pixels(target, 0), Each(resolves ? OrangeBits : Old));
    }
}

TEST_F(FastClears, LeaveNothingAliveWhateverFails) {
    const auto record = [&] {
        const Texture target = Target(), depth = Depth();
        const sim::CommandList list = NewList();
        if (target.Result() != S_OK || depth.Result() != S_OK || list.Result() != S_OK) return;
        sim::ClearTarget(app->device, list, {target}, Orange);
        sim::ClearTarget(app->device, list, {target}, Green, {{0, 0, 1, 1}});
        sim::ClearDepth(app->device, list, {depth}, ClearFlags::Depth, 0, 0);
        Transition(list, target, State::RenderTarget, State::Common);
        list.Call(slot::DiscardResource, depth.Handle(), nullptr);
        list.TakeErrors();
    };
    const auto scenario = [&] { record(), Errors(); };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

TEST_F(FastClears, ResolvesAndPresentReportEachFailure) {
    StartOn(sim::FrontEnd().With(sim::Switch::ResolvesAtPresent));
    // Each step has a list of its own, so that it must allocate all the memory that it needs.
    const auto succeeds = [&](const std::function<void(const sim::CommandList&)>& record) {
        const sim::CommandList list = NewList();
        if (list.Result() != S_OK || !list.TakeErrors().empty()) return false;
        record(list);
        list.Close();
        return list.TakeErrors().empty() && app->Execute({&list}).empty();
    };
    const auto record = [&] {
        constexpr Format Color = Format::R16G16_UNORM;
        auto description = sim::DescribeTexture(Color, Width, Height, ddi::ResourceFlags::RenderTarget);
        description.sampleCount = 2;
        const sim::Resource samples(app->device, description), copy(app->device, description);
        const Texture target = Target();
        if (samples.Result() != S_OK || copy.Result() != S_OK || target.Result() != S_OK) return;
        const auto clear = [&](auto& list) {
            sim::ClearTarget(app->device, list, {target}, Orange);
            sim::ClearTarget(app->device, list, {samples}, Green, {{0, 0, 1, 1}});
        };
        const auto present = [&](auto& list) { Present(list, target); };
        const auto decompress = [&](auto& list) {
            list.Call(slot::ResourceResolveSubresourceRegion, copy.Handle(), 0, 0, 0, samples.Handle(), 0,
                      nullptr, Color, ddi::ResolveMode::Decompress);
        };
        const auto resolve = [&](auto& list) {
            list.Call(slot::ResourceResolveSubresource, target.Handle(), 0, copy.Handle(), 0, Color);
        };
        const auto rest = [&](auto& list) {
            Transition(list, target, State::ResolveDestination, State::Common);
        };
        if (!succeeds(clear) || !succeeds(present) || !succeeds(decompress) || !succeeds(resolve) ||
            !succeeds(rest))
            return;
        EXPECT_EQ(Pixels(target, 0)[0], GreenBits) << "an unreported failure";
        EXPECT_EQ(Pixels(target, 1)[0], OrangeBits) << "an unreported failure";
    };
    const auto scenario = [&] { record(), Errors(); };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

}  // namespace

#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/target_views.h"
#include "tokens/shader.h"

namespace {

using ddi::BarrierFlags;
using ddi::BarrierType;
using testing::ElementsAre;
using State = ddi::ResourceState;
using FlushFlags = std::vector<u32>;

constexpr u32 Stall = 0x100000, Invalidate = 0xC0C, Fence = 0x105021, Data = 0x100420, Vertices = 0x10;

class Barriers : public sim::ApplicationTest {
  protected:
    static ddi::ResourceBarrier Of(const sim::Resource& resource, u32 before, u32 after, u32 flags = 0) {
        return {BarrierType::Transition, flags, resource.Handle(), ddi::AllSubresources, before, after};
    }
    FlushFlags FlushesOf(const sim::CommandList& list) {
        Run(list);
        return Flushes();
    }
    FlushFlags FlushesOf(const std::vector<ddi::ResourceBarrier>& batch, int calls = 1) {
        const sim::CommandList list = NewList();
        while (calls-- > 0) list.Call(slot::ResourceBarrier, static_cast<u32>(batch.size()), batch.data());
        return FlushesOf(list);
    }
};

TEST_F(Barriers, FlushWhatTheOldStateLeftInCaches) {
    const sim::Resource r(app->device, sim::DescribeBuffer(256));
    const sim::Resource shared(app->device, sim::DescribeBuffer(256), sim::UploadMemory);
    const ddi::ResourceBarrier drawn = Of(r, State::RenderTarget, State::PixelShaderResource);
    const ddi::ResourceBarrier depth = Of(r, State::DepthWrite, State::DepthRead);
    const ddi::ResourceBarrier read = Of(r, State::PixelShaderResource, State::RenderTarget);
    const ddi::ResourceBarrier fetched = Of(r, State::VertexAndConstantBuffer, State::CopyDestination);
    const ddi::ResourceBarrier arguments = Of(r, State::CopyDestination, State::IndirectArgument);
    const ddi::ResourceBarrier forCpu = Of(shared, State::CopyDestination, State::Common);
    const ddi::ResourceBarrier unordered{BarrierType::UnorderedAccess};
    const struct {
        const char* name;
        std::vector<ddi::ResourceBarrier> batch;
        FlushFlags flushes;
    } cases[] = {
        {"repeated writes", {drawn, drawn, read, drawn}, {Fence, Stall, Invalidate}},
        {"alternating writers", {drawn, depth, depth, drawn}, {Fence, Fence, Fence}},
        {"repeated reads", {read, read}, {Stall, Invalidate}},
        {"vertices overwritten", {fetched, fetched}, {Stall, Invalidate, Vertices}},
        {"vertices after another read", {read, fetched}, {Stall, Invalidate, Vertices}},
        {"common to indices", {Of(r, State::Common, State::IndexBuffer)}, {Stall, Invalidate, Vertices}},
        {"common to a copy", {Of(r, State::Common, State::CopyDestination)}, {Stall, Invalidate}},
        {"a copy to indices", {Of(r, State::CopyDestination, State::IndexBuffer)}, {Fence}},
        {"the streamer reads next", {arguments, arguments}, {Fence, Fence}},
        {"memory that the CPU sees", {drawn, forCpu, forCpu, drawn}, {Fence, Fence}},
        {"the same states in other memory",
         {Of(r, State::CopyDestination, State::Common), forCpu},
         {Fence, Fence}},
        {"out of unordered access",
         {Of(r, State::UnorderedAccess, State::CopySource), unordered},
         {Stall, Invalidate, Fence, Data}},
        {"unordered access", {unordered, unordered}, {Data}},
        {"aliasing", {{BarrierType::Aliasing}}, {}},
        {"the begin of a split transition",
         {Of(r, State::RenderTarget, State::Common, BarrierFlags::BeginOnly)},
         {}},
        {"the end of a split transition",
         {Of(r, State::RenderTarget, State::Common, BarrierFlags::EndOnly)},
         {Fence}},
        {"a ranged barrier", {{BarrierType::Ranged}, depth}, {Stall, Invalidate, Fence}},
        {"the same writer after a ranged barrier",
         {drawn, {BarrierType::Ranged, BarrierFlags::BeginOnly}, drawn, depth},
         {Fence, Fence, Fence}},
        {"the begin of a ranged barrier", {{BarrierType::Ranged, BarrierFlags::BeginOnly}}, {Fence}},
        {"the end of a ranged barrier", {{BarrierType::Ranged, BarrierFlags::EndOnly}}, {Stall, Invalidate}},
    };
    for (const auto& [name, batch, flushes] : cases) EXPECT_EQ(FlushesOf(batch), flushes) << name;
    EXPECT_THAT(FlushesOf({unordered}, 2), ElementsAre(Data, Data));

    const sim::Device older(app->adapter, ddi::DdiVersion::Of(ddi::Interface10));
    const ddi::OlderResourceBarrier batch[] = {
        {BarrierType::Ranged},
        {BarrierType::Aliasing},
        {BarrierType::Aliasing},
        {BarrierType::Transition, 0, r.Handle(), 0, State::UnorderedAccess, State::Common}};
    const sim::CommandList list = NewList();
    older.Entry(slot::OlderResourceBarrier)(list.Handle(), 4, batch);
    EXPECT_THAT(FlushesOf(list), ElementsAre(Stall, Invalidate, Fence, Fence, Data));
}

TEST_F(Barriers, FlushMoreIfTheGpuNeedsIt) {
    StartOn(
        sim::FrontEnd().With(sim::Switch::EmptyFlushFirst).With(sim::Switch::FenceOnVertexFetchInvalidate));
    const sim::Resource r(app->device, sim::DescribeBuffer(256));
    EXPECT_THAT(FlushesOf({Of(r, State::Common, State::IndexBuffer)}),
                ElementsAre(Stall, 0, Invalidate, 0x4010));
}

TEST_F(Barriers, EndAtATransitionWithoutAResource) {
    const ddi::ResourceBarrier batch[] = {{BarrierType::Transition, BarrierFlags::BeginOnly},
                                          {BarrierType::UnorderedAccess},
                                          {BarrierType::Transition},
                                          {BarrierType::Ranged}};
    const sim::CommandList list = NewList();
    list.Call(slot::ResourceBarrier, 4, batch);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG));
    list.Call(slot::ResourceBarrier, 2, batch);
    EXPECT_THAT(FlushesOf(list), ElementsAre(Data, Data));
}

void CopyDword() {
    using namespace tokens;
    constexpr StructuredBuffer<Uint> From{0};
    constexpr RWStructuredBuffer<Uint> To{0};
    NumThreads(1, 1, 1);
    To.Store(Uint(0), From.Load(Uint(0)));
}

// Dispatches write no flushes, so the barriers between them must.
TEST_F(Barriers, LetEachDispatchReadWhatTheLastOneWrote) {
    using ddi::RootParameter;
    constexpr RootParameter Buffers[] = {{.type = RootParameter::ShaderResourceView},
                                         {.type = RootParameter::UnorderedAccessView}};
    const sim::RootSignature signature(app->device, {std::size(Buffers), Buffers});
    const sim::ComputePipeline copy(app->device, signature, tokens::CodeOf<CopyDword>());
    std::deque<sim::Resource> buffers;
    for (u32 i = 0; i < 4; ++i)
        buffers.emplace_back(app->device, sim::DescribeBuffer(256, ddi::ResourceFlags::UnorderedAccess));
    sim::WriteDwords(app->device, buffers[0], {7});

    const sim::CommandList list = NewList();
    list.Call(slot::SetComputeRootSignature, signature.Handle());
    list.Call(slot::SetPipelineState, copy.state.Handle());
    for (u32 i = 0; i + 1 < buffers.size(); ++i) {
        if (i != 0) Transition(list, buffers[i], State::UnorderedAccess, State::NonPixelShaderResource);
        list.Call(slot::SetComputeRootShaderResourceView, 0u, buffers[i].GpuAddress());
        list.Call(slot::SetComputeRootUnorderedAccessView, 1u, buffers[i + 1].GpuAddress());
        list.Call(slot::Dispatch, 1, 1, 1);
    }
    Run(list);
    EXPECT_EQ(sim::ReadDwords(app->device, buffers.back())[0], 7u);
}

}  // namespace

#include "sim/graphics_pipeline.h"
#include "sim/host/frame/edge_filter.h"
#include "sim/query_heap.h"
#include "tests/fixture.h"

// Applications make and destroy objects for hours on one device. What is left of each, however little, adds
// up.

namespace sim {
namespace {

using frame::Made;

constexpr ddi::RootParameter Parameters[] = {{.type = ddi::RootParameter::Constants, .use = {.extra = 4}},
                                             {.type = ddi::RootParameter::ConstantBufferView}};
constexpr ddi::StaticSampler Sampler{.addressU = ddi::TextureAddressMode::Border, .maximumLod = 3};
constexpr ddi::RootSignatureDescription Signature{std::size(Parameters), Parameters, 1, &Sampler};

class Lifetimes : public ApplicationTest {
  protected:
    void ExpectNothingLeftOf(const char* kind, const std::function<void()>& makeAndDestroy) {
        SCOPED_TRACE(kind);
        constexpr int Times = 20;
        const auto repeat = [&] {
            for (int i = 0; i < Times; ++i) makeAndDestroy();
            runtime.ClearLog();
            runtime.kernel.gpu.Forget();
        };
        repeat();  // what the device keeps for good is there now
        const std::string alive = runtime.Alive();
        const AllocationWatch watch;
        repeat();
        EXPECT_LT(watch.Growth(), Times) << "the simulator's own lists grow by less";
        EXPECT_EQ(runtime.Alive(), alive);
        EXPECT_THAT(Errors(), testing::IsEmpty());
    }
};

TEST_F(Lifetimes, LeaveNothingOnTheDevice) {
    const Device& device = app->device;
    const Made<RootSignature> signature(device, Signature);
    const Made<GraphicsPipeline> pipeline(device, signature);
    const frame::Picture picture = {8, 8, std::vector<u32>(64)};

    ExpectNothingLeftOf("a queue", [&] { const Made<CommandQueue> queue(device); });
    ExpectNothingLeftOf("an allocator, a pool, a list and a bundle", [&] {
        const Made<CommandAllocator> allocator(device);
        const Made<CommandPool> pool(device, allocator);
        const Made<CommandList> list(device, pool);
        const Made<CommandList> bundle(device, pool, ddi::CommandListType::Bundle);
        bundle.Close();
        list.WriteImmediate(app->buffer.Address(), 7);
        list.Call(slot::ExecuteBundle, bundle.Handle());
        list.Close();
        app->Execute({&list});
    });
    ExpectNothingLeftOf("descriptor heaps", [&] {
        for (const u32 type : {0, 1, 2, 3}) const Made<DescriptorHeap> heap(device, type, 100);
    });
    ExpectNothingLeftOf("a query heap", [&] {
        const Made<QueryHeap> heap(device, ddi::QueryHeapDescription{ddi::QueryHeapType::Timestamp, 100, 1});
    });
    ExpectNothingLeftOf("a root signature", [&] { const Made<RootSignature> other(device, Signature); });
    ExpectNothingLeftOf("a command signature", [&] {
        const Made<CommandSignature> signatureOfDraws(
            device, 20, std::vector<ddi::IndirectArgument>{{ddi::IndirectArgument::DrawIndexed}});
    });
    ExpectNothingLeftOf("a compute pipeline state", [&] {
        const Shader shader(device, signature, {1});
        const Made<PipelineState> state(device, signature, shader);
    });
    ExpectNothingLeftOf("graphics pipeline states", [&] {
        const Made<GraphicsPipeline> plain(device, signature);
        const Made<GraphicsPipeline> tessellated(
            device, signature,
            GraphicsDescription{
                .hull = ShaderTraits{3}, .domain = ShaderTraits{4}, .geometry = ShaderTraits{5}});
        const Made<GraphicsPipeline> ofMeshes(
            device, signature,
            GraphicsDescription{
                .vertex = std::nullopt, .amplification = ShaderTraits{6}, .mesh = ShaderTraits{7}});
    });
    ExpectNothingLeftOf("a pipeline library", [&] {
        const Made<PipelineLibrary> library(device);
        library.Add(pipeline, 0);
        const std::vector<u8> stored = library.Serialize();
        const Made<PipelineLibrary> loaded(device, std::span<const u8>(stored));
    });
    ExpectNothingLeftOf("resources", [&] {
        const frame::MappedBuffer buffer(device, 5000);
        const auto texture =
            DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 64, 64, ddi::ResourceFlags::RenderTarget);
        const Made<Resource> committed(device, texture);
        const Made<Resource> reserved(device, texture, Resource::Reserved{});
        const Made<Resource> heap(device, ddi::HeapDescription{.size = 1 << 20}, Resource::HeapOnly{});
    });
    ExpectNothingLeftOf("a meta-command", [&] { const frame::EdgeFilter filter(device, picture); });
}

}  // namespace
}  // namespace sim

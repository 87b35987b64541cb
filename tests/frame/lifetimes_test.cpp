#include "sim/graphics_pipeline.h"
#include "sim/host/frame/edge_filter.h"
#include "sim/query_heap.h"
#include "tests/fixture.h"

// Applications make and destroy objects for hours on one device. What is left of each, however little, adds
// up.

namespace sim {
namespace {

using frame::Checked;

constexpr ddi::RootParameter Parameters[] = {{.type = ddi::RootParameter::Constants, .use = {.extra = 4}},
                                             {.type = ddi::RootParameter::ConstantBufferView}};
constexpr ddi::StaticSampler Sampler{.addressU = ddi::TextureAddressMode::Border, .maxLod = 3};
constexpr ddi::RootSignatureDescription Signature{std::size(Parameters), Parameters, 1, &Sampler};

class Lifetimes : public ApplicationTest {
  protected:
    void ExpectNothingLeftOf(const char* kind, const std::function<void()>& makeAndDestroy) {
        SCOPED_TRACE(kind);
        constexpr int Times = 20;
        const auto repeat = [&] {
            for (int i = 0; i < Times; ++i) makeAndDestroy();
            runtime.ClearLog();
            runtime.kernel.gpu.ClearLog();
        };
        repeat();  // now the device has everything that it keeps until its end
        const std::string alive = runtime.Alive();
        const AllocationWatch watch;
        repeat();
        EXPECT_LT(watch.Growth(), Times) << "more than the simulator's own lists grow";
        EXPECT_EQ(runtime.Alive(), alive);
        EXPECT_THAT(Errors(), testing::IsEmpty());
    }
};

TEST_F(Lifetimes, LeaveNothingOnTheDevice) {
    const Device& device = app->device;
    const Checked<RootSignature> signature(device, Signature);
    const Checked<GraphicsPipeline> pipeline(device, signature);
    const frame::Picture picture = {8, 8, std::vector<u32>(64)};

    ExpectNothingLeftOf("a queue", [&] { const Checked<CommandQueue> queue(device); });
    ExpectNothingLeftOf("an allocator, a pool, a list and a bundle", [&] {
        const Checked<CommandAllocator> allocator(device);
        const Checked<CommandPool> pool(device, allocator);
        const Checked<CommandList> list(device, pool);
        const Checked<CommandList> bundle(device, pool, ddi::CommandListType::Bundle);
        bundle.Close();
        list.WriteImmediate(app->buffer.Address(), 7);
        list.Call(slot::ExecuteBundle, bundle.Handle());
        list.Close();
        app->Execute({&list});
    });
    ExpectNothingLeftOf("descriptor heaps", [&] {
        for (const u32 type : {0, 1, 2, 3}) const Checked<DescriptorHeap> heap(device, type, 100);
    });
    ExpectNothingLeftOf("a query heap", [&] {
        const Checked<QueryHeap> heap(device,
                                      ddi::QueryHeapDescription{ddi::QueryHeapType::Timestamp, 100, 1});
    });
    ExpectNothingLeftOf("a root signature", [&] { const Checked<RootSignature> other(device, Signature); });
    ExpectNothingLeftOf("a command signature", [&] {
        const Checked<CommandSignature> signatureOfDraws(
            device, 20, std::vector<ddi::IndirectArgument>{{ddi::IndirectArgument::DrawIndexed}});
    });
    ExpectNothingLeftOf("a compute pipeline state", [&] {
        const Shader shader(device, signature, {1});
        const Checked<PipelineState> state(device, signature, shader);
    });
    ExpectNothingLeftOf("graphics pipeline states", [&] {
        const Checked<GraphicsPipeline> plain(device, signature);
        const Checked<GraphicsPipeline> tessellated(
            device, signature,
            GraphicsDescription{
                .hull = ShaderTraits{3}, .domain = ShaderTraits{4}, .geometry = ShaderTraits{5}});
        const Checked<GraphicsPipeline> ofMeshes(
            device, signature,
            GraphicsDescription{
                .vertex = std::nullopt, .amplification = ShaderTraits{6}, .mesh = ShaderTraits{7}});
    });
    ExpectNothingLeftOf("a pipeline library", [&] {
        const Checked<PipelineLibrary> library(device);
        library.Add(pipeline, 0);
        const std::vector<u8> stored = library.Serialize();
        const Checked<PipelineLibrary> loaded(device, std::span<const u8>(stored));
    });
    ExpectNothingLeftOf("resources", [&] {
        const frame::MappedBuffer buffer(device, 5000);
        const auto texture =
            DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 64, 64, ddi::ResourceFlags::RenderTarget);
        const Checked<Resource> committed(device, texture);
        const Checked<Resource> reserved(device, texture, Resource::Reserved{});
        const Checked<Resource> heap(device, ddi::HeapDescription{.size = 1 << 20}, Resource::HeapOnly{});
    });
    ExpectNothingLeftOf("a meta-command", [&] { const frame::EdgeFilter filter(device, picture); });
}

}  // namespace
}  // namespace sim

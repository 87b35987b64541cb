#include "ddi/tiles.h"
#include "sim/pipelines.h"
#include "sim/slots.h"
#include "tests/blt/model_test.h"

// Built-in operations between the other calls of a list.

namespace sim {
namespace {

using BuiltInWork = ModelTest;

void ClearFirstBytes(const Device& device, const CommandList& list, ModelResource& buffer) {
    ClearUav(
        device, list, buffer,
        {.format = Format::R8_UINT, .dimension = ddi::ViewDimension::Buffer, .buffer = {.elementCount = 9}},
        {{7}, {7}});
}

TEST_F(BuiltInWork, RunsOnListsOfEveryEngineBetweenDispatches) {
    using Engines = ddi::CommandListEngines;
    const ddi::RootParameter constants{
        .type = ddi::RootParameter::Constants, .use = {0, 0, 1}, .visibility = 0};
    const RootSignature signature(app->device, {1, &constants, 0, nullptr, 0});
    const Shader shader(app->device, signature, {1});
    const PipelineState pipeline(app->device, signature, shader);
    for (const u32 engines : {Engines::Graphics, Engines::Compute}) {
        const CommandList list(app->device, app->pool, ddi::CommandListType::Commands, engines);
        list.Call(slot::SetPipelineState, pipeline.Handle());
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        list.Call(slot::SetComputeRoot32BitConstant, 0, 77, 0);
        list.Call(slot::Dispatch, 1, 1, 1);
        ClearFirstBytes(app->device, list, NewBuffer(64));
        list.Call(slot::Dispatch, 1, 1, 1);
        CopyWhole(list, NewBuffer(64), NewBuffer(64));
        list.Call(slot::Dispatch, 1, 1, 1);
        RunAndCompare(list);

        const std::vector<Dispatch>& dispatches = runtime.kernel.gpu.dispatches;
        ASSERT_EQ(dispatches.size(), 3u);
        for (const Dispatch& dispatch : dispatches) {
            EXPECT_EQ(dispatch.descriptor, dispatches[0].descriptor);
            EXPECT_EQ(Load<u32>(dispatch.indirectData), 77u);
        }
        EXPECT_EQ(CommandsNamed("CmdKernelDescriptorLoad").size(), 3u);
    }
    const CommandList list(app->device, app->pool, ddi::CommandListType::Commands, Engines::Copy);
    CopyWhole(list, NewTexture({Format::R8_UINT, 9, 9}), NewTexture({Format::R8_UINT, 9, 9}));
    RunAndCompare(list);
}

TEST_F(BuiltInWork, FindsItsKernelWhilePagingIsSlow) {
    ModelResource &to = NewBuffer(64), &from = NewBuffer(64);
    const CommandList list = NewList();
    ClearFirstBytes(app->device, list, from);  // allocates all that the copy needs, except for its kernel
    runtime.kernel.isPagingSlow = true;
    CopyWhole(list, to, from);
    Run(list);
    runtime.kernel.FinishPaging();
    ExpectModels();
}

TEST_F(BuiltInWork, ReportsEachFailureAndLeavesNothing) {
    const auto scenario = [&] {
        const Resource buffer(app->device, DescribeBuffer(0x10000, ResourceFlags::UnorderedAccess));
        const Resource texture(
            app->device,
            TextureShape{Format::R32_UINT, 8, 8, 1, 1, TextureLayout::Undefined64K}.Description());
        if (buffer.Result() != S_OK || texture.Result() != S_OK) return;
        const CommandList list = NewList();
        if (list.Result() != S_OK || !list.TakeErrors().empty()) return;

        alignas(64) std::array<u32, 16> descriptor;
        const ddi::UnorderedAccessViewDescription view{
            buffer.Handle(), Format::R32_UINT, ddi::ViewDimension::Buffer, {{.elementCount = 1}}};
        const u32 values[4] = {77};
        const ddi::TileCoordinate start{};
        const ddi::TileRegionSize size{.tileCount = 1};
        app->device.Call(slot::CreateUnorderedAccessView, &view, reinterpret_cast<u64>(&descriptor));
        list.Call(slot::ClearUnorderedAccessViewUint, 0, reinterpret_cast<u64>(&descriptor), buffer.Handle(),
                  values, 0, nullptr);
        list.Call(slot::CopyTiles, texture.Handle(), &start, &size, buffer.Handle(), 0,
                  ddi::TileCopyFlags::ToTiles);
        list.Call(slot::CopyBufferRegion, {buffer.Handle(), 8}, {buffer.Handle(), 0}, 4);
        list.Close();
        if (!list.TakeErrors().empty() || !app->Execute({&list}).empty()) return;
        EXPECT_EQ(Load<u32>(buffer.GpuAddress() + 8), 77u) << "an unreported failure";
    };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

}  // namespace
}  // namespace sim

#include "core/adapter.h"
#include "core/device.h"
#include "gpu/commands/streamer.h"
#include "tests/cmdlist/draw/draw_test.h"

// What an application profile changes in draws.

namespace draw_test {
namespace {

class DrawsWithProfile : public DrawTest {
  protected:
    BRIVO::ApplicationProfile& profile =
        BRIVO::ObjectFromHandle<BRIVO::Device>(app->device.Handle()).adapter.profile;

    // The run as a text: 'd' for a draw, 'c' for a dispatch, '0' and '1' for the modes of the stencil cache.
    std::string RunModes() {
        std::string text;
        for (const sim::KeptCommand& command : Run(*list).commands) {
            if (command->Name() == "CmdDrawPrimitive") text += 'd';
            if (command->Name() == "CmdComputeWalker") text += 'c';
            if (command->Name() != "CmdRegisterWrite" || (*command)[1] != 0x7000) continue;
            text += (*command)[2] == 0x200020 ? '1' : (*command)[2] == 0x200000 ? '0' : '?';
        }
        RecordAgain();
        return text;
    }

    // A pipeline that writes the stencil of pixels that its shader may drop.
    static sim::GraphicsDescription Optimizable() {
        constexpr u32 KillsPixels = 1 << 28;
        sim::GraphicsDescription description = sim::VariedPipelines()[6];
        description.pixel->pixelControl = KillsPixels;
        return description;
    }
};

TEST_F(DrawsWithProfile, TheStencilCacheModeFollowsPipelineStateAndDepthBuffer) {
    const sim::GraphicsPipeline& optimizable = Make(Optimizable());
    const sim::Shader shader(app->device, scene->signature, {1});
    const sim::PipelineState compute(app->device, scene->signature, shader);
    const auto record = [&] {
        Draw();
        Bind(optimizable);
        Draw();
        Draw();
        Bind(compute);
        list->Call(slot::Dispatch, 1, 1, 1);
        Bind(optimizable);
        Draw();
        scene->BindTargets(*list, {0}, false);
        Draw();
        scene->BindTargets(*list, {0}, true);
        Draw();
        Bind(scene->pipeline);
        Draw();
        return RunModes();
    };
    EXPECT_EQ(record(), "dddcdddd");
    profile.PixelShaderTracking = true;
    RecordAgain();
    EXPECT_EQ(record(), "0d1dd0c1d0d1d0d");
}

TEST_F(DrawsWithProfile, TheStencilCacheIsOptimizedOnlyIfThatHelps) {
    using Description = sim::GraphicsDescription;
    constexpr u32 ComputesStencil = 1 << 5, ComputesDepth = 1 << 26;
    const std::pair<void (*)(Description&), bool> cases[] = {
        {[](Description& d) { d.pixel->pixelControl = 0; }, false},
        {[](Description& d) { d.pixel->pixelControl = ComputesDepth; }, true},
        {[](Description& d) { d.pixel->pixelControl = 0, d.blend->alphaToCoverage = 1; }, true},
        {[](Description& d) { d.pixel.reset(), d.blend->alphaToCoverage = 1; }, false},
        {[](Description& d) { d.rasterizer->forcedSampleCount = 1; }, false},
        {[](Description& d) { d.depthStencil->stencilWriteMask = 0; }, false},
        {[](Description& d) {
             d.depthStencil->stencilWriteMask = 0, d.pixel->pixelControl |= ComputesStencil;
         },
         true},
    };
    profile.PixelShaderTracking = true;
    RecordAgain();
    for (const auto& [change, isOptimized] : cases) {
        Description description = Optimizable();
        change(description);
        Bind(Make(description));
        Draw();
        EXPECT_EQ(RunModes(), isOptimized ? "01d" : "0d") << &change - &cases[0].first;
    }
}

class RootTables : public DrawsWithProfile {
  protected:
    u64 Table(u32 number) const { return scene->views.GpuStart() + 64 * number; }
    void SetTable(u32 number) {
        list->Call(slot::SetGraphicsRootDescriptorTable, SceneArguments::Table, Table(number));
    }
    u64 RunForLastTable() {
        Draw();
        const u64 table = sim::ArgumentsOf(RunDraws().back()).table;
        RecordAgain();
        return table;
    }

    const sim::GraphicsPipeline& other = Make(sim::VariedPipelines()[6]);
};

TEST_F(RootTables, AreRestoredWithTheNextPipelineState) {
    for (const bool tracks : {false, true}) {
        profile.RootTableTracking = tracks;
        SetTable(1);
        Bind(other);  // with tracking, the driver now remembers the table for its pixel shader
        list->Call(slot::ClearRootArguments);
        Bind(scene->pipeline);
        EXPECT_EQ(RunForLastTable(), tracks ? sim::Scene::TableValue(Table(1)) : 0);
    }
}

TEST_F(RootTables, NeverReplaceANewerOne) {
    profile.RootTableTracking = true;
    const sim::Shader shader(app->device, scene->signature, {1});
    const sim::PipelineState compute(app->device, scene->signature, shader);
    SetTable(1);
    Bind(compute);
    SetTable(2);  // not remembered, as no graphics pipeline state is bound
    Bind(scene->pipeline);
    Bind(other);
    EXPECT_EQ(RunForLastTable(), sim::Scene::TableValue(Table(2)));
}

}  // namespace
}  // namespace draw_test

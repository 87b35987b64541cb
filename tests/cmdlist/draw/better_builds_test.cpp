#include "core/device.h"
#include "siblings/compiled_programs.h"
#include "tests/cmdlist/draw/draw_test.h"

// Draws and dispatches use the twins and variants of their pipeline states as soon as these are built.

namespace draw_test {
namespace {

using Entries = siblings::ShaderCompilerEntryTable;
using Reference = siblings::ProgramConstantEntry;

constexpr u32 Wanted = 7;  // the value for which variants are built
constexpr u32 OffsetInBuffer = 512;
constexpr Reference References[] = {
    {.kind = Reference::Constants, .rootSignatureBufferOffsetInBytes = 4, .value = Wanted, .weight = 1},
    {.kind = Reference::ConstantBuffer,
     .rootSignatureBufferOffsetInBytes = offsetof(SceneArguments, constantView),
     .constantBufferOffsetInBytes = OffsetInBuffer,
     .value = Wanted,
     .weight = 1},
    {.kind = Reference::Table,
     .rootSignatureBufferOffsetInBytes = offsetof(SceneArguments, table),
     .constantBufferOffsetInBytes = OffsetInBuffer,
     .tableOffsetInBytes = 64,
     .value = Wanted,
     .weight = 1},
};

// The parameter is true for graphics and false for compute.
class BetterBuilds : public DrawTest, public testing::WithParamInterface<bool> {
  protected:
    BetterBuilds() { app->device.SetBackgroundProcessingMode(0); }

    void MakeAndBindPipeline() {
        list->Call(slot::SetComputeRootSignature, scene->signature.Handle());
        if (GetParam()) return Bind(Make({.pixel = {{77}}}));
        Bind(compute.emplace(app->device, scene->signature, shader));
    }
    void TrackValues() {
        BRIVO::ShaderTracking& tracking =
            BRIVO::ObjectFromHandle<BRIVO::Device>(app->device.Handle()).shaderTracking;
        tracking = {.tracksRootConstants = true, .tracksTables = true};
        tracking.thresholds.fill(0);
        sim::Compiler().onProgram = [](unsigned slot, void* record) {
            if (slot == sim::CompilerSlot<&Entries::CompilePsStage>() ||
                slot == sim::CompilerSlot<&Entries::CompileCsProgram>())
                static_cast<siblings::ProgramHead*>(record)->constants = {References, std::size(References)};
        };
        MakeAndBindPipeline();
        ASSERT_EQ(runtime.RunBackgroundWork(), 1u) << "only the twin has variants";
    }

    void Work() { GetParam() ? Draw() : list->Call(slot::Dispatch, 1, 1, 1); }
    void Set(u32 constant) {
        list->Call(GetParam() ? slot::SetGraphicsRoot32BitConstant : slot::SetComputeRoot32BitConstant,
                   SceneArguments::Constants, constant, 1);
    }
    void SetView(u64 address) {
        list->Call(
            GetParam() ? slot::SetGraphicsRootConstantBufferView : slot::SetComputeRootConstantBufferView,
            SceneArguments::ConstantView, address);
    }
    void SetTable(u64 table) {
        list->Call(GetParam() ? slot::SetGraphicsRootDescriptorTable : slot::SetComputeRootDescriptorTable,
                   SceneArguments::Table, table);
    }

    // A letter for the kernel of each draw, then of each dispatch. Each new kernel gets the next letter.
    std::string RunKernels() {
        const sim::Gpu& gpu = Run(*list);
        std::vector<u64> kernels;
        for (const sim::Draw& draw : gpu.draws)
            kernels.push_back(draw.state->Find("CmdPixelShader")->Address(1));
        for (const sim::Dispatch& dispatch : gpu.dispatches) kernels.push_back(dispatch.descriptor[0]);
        std::map<u64, char> letters;
        std::string text;
        for (const u64 kernel : kernels)
            text += letters.try_emplace(kernel, 'a' + letters.size()).first->second;
        return text;
    }

    const sim::Shader shader{app->device, scene->signature, {1}};
    std::optional<sim::PipelineState> compute;
};

TEST_P(BetterBuilds, TheTwinTakesOverOnceItIsBuilt) {
    MakeAndBindPipeline();
    Work();
    Work();
    EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
    Work();
    Work();
    EXPECT_EQ(RunKernels(), "aabb");
}

TEST_P(BetterBuilds, AVariantRunsOnlyWithItsValues) {
    TrackValues();
    for (const u32 constant : {1u, Wanted, Wanted}) Set(constant), Work();
    EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
    EXPECT_THAT(sim::Compiler().last.rootValues, ElementsAre(testing::FieldsAre(1, 4, 0, 0, Wanted)));
    Work();
    for (const u32 constant : {Wanted, 2u, Wanted}) Set(constant), Work();
    EXPECT_EQ(runtime.RunBackgroundWork(), 0u);
    EXPECT_EQ(RunKernels(), "aaabbab");
}

TEST_P(BetterBuilds, NoVariantRunsInIndirectCommandsThatChangeRootArguments) {
    using Argument = ddi::IndirectArgument;
    const Argument work{GetParam() ? Argument::Draw : Argument::Dispatch};
    const sim::CommandSignature simple(app->device, 16, {work});
    const sim::CommandSignature changing(app->device, 32, {{Argument::Constants, 0, 1, 1}, work},
                                         &scene->signature);
    const sim::Resource arguments(app->device, sim::DescribeBuffer(256));
    runtime.kernel.Write(arguments.GpuAddress(), std::vector<u32>(8, 1).data(), 32);
    TrackValues();
    Set(Wanted);
    Work();
    EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
    for (const sim::CommandSignature* signature : {&simple, &changing})
        list->Call(slot::ExecuteIndirect, signature->Handle(), 1, {arguments.Handle()}, {});
    Work();
    EXPECT_EQ(RunKernels(), GetParam() ? "ababc" : "abcab") << "c is the patch kernel";
}

TEST_P(BetterBuilds, ValuesAreReadOnlyFromMappedBuffers) {
    constexpr u64 Size = 0x10000;
    const sim::Resource buffer(app->device, sim::DescribeBuffer(Size), sim::UploadMemory);
    u8* const memory = static_cast<u8*>(buffer.Map());
    std::memset(memory, 0, Size);
    base::Store<u32>(memory, OffsetInBuffer, Wanted);
    const ddi::ConstantBufferViewDescription view{buffer.GpuAddress(), 1024};
    app->device.Call(slot::CreateConstantBufferView, &view, scene->views.CpuStart() + 3 * 64);
    TrackValues();
    const auto isVariantAskedFor = [&] {
        Work();
        const bool isAsked = runtime.RunBackgroundWork() != 0;
        Work();
        list->Call(slot::ClearRootArguments);
        return isAsked;
    };

    for (const u64 address :
         {buffer.GpuAddress() + 256, buffer.GpuAddress() + Size - 256, scene->data.Address()}) {
        SetView(address);
        EXPECT_FALSE(isVariantAskedFor());
    }
    SetTable(scene->views.GpuStart() + 0x1000000);
    EXPECT_FALSE(isVariantAskedFor());
    // The compiler is told where the value is: in which root argument, and where in its table or buffer.
    using testing::FieldsAre;
    const auto& values = sim::Compiler().last.rootValues;
    SetView(buffer.GpuAddress());
    EXPECT_TRUE(isVariantAskedFor());
    EXPECT_THAT(values, ElementsAre(FieldsAre(2, 8 * 3, OffsetInBuffer, 0, Wanted)));
    SetTable(scene->views.GpuStart() + 2 * 64);
    EXPECT_TRUE(isVariantAskedFor());
    EXPECT_THAT(values, ElementsAre(FieldsAre(0, 8 * 2, OffsetInBuffer, 64, Wanted)));
    EXPECT_EQ(RunKernels(), "aaaaaaaaabac");
    buffer.Unmap();
}

INSTANTIATE_TEST_SUITE_P(, BetterBuilds, testing::Bool(),
                         [](const auto& test) { return test.param ? "Graphics" : "Compute"; });

}  // namespace
}  // namespace draw_test

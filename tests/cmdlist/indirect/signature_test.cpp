#include "pipeline/patch_shaders.h"
#include "sim/slots.h"
#include "tests/cmdlist/indirect/indirect_test.h"
#include "tests/shader_check.h"

namespace indirect_test {
namespace {

using Entries = siblings::ShaderCompilerEntryTable;
using CommandSignatures = IndirectTest;

constexpr ddi::RootParameter FourConstants{
    .type = ddi::RootParameter::Constants, .use = {0, 0, 4}, .visibility = 0};
constexpr ddi::RootSignatureDescription OneParameter{1, &FourConstants, 0, nullptr, 0};

unsigned PatchKernelsCompiled() {
    return sim::Compiler().Calls<&Entries::CompileInternalKernel>();
}

TEST(PatchShaders, AreValid) {
    EXPECT_TRUE(sim::IsValidShader(BRIVO::DispatchPatchShader()));
    EXPECT_TRUE(sim::IsValidShader(BRIVO::DrawPatchShader()));
}

TEST_F(CommandSignatures, GetTheKernelsThatTheyNeedAndReportTheirMemory) {
    const sim::RootSignature root(app->device, OneParameter);
    const std::pair<Arguments, u32> cases[] = {
        {{}, 0},
        {{{Argument::DispatchMesh}}, 0},
        {{TwoConstants, {Argument::DispatchRays}}, 0},
        {{Draw}, 1},
        {{IndexBuffer, VertexBuffer(31), DrawIndexed}, 1},
        {{TwoConstants, Draw}, 2},
        {{Dispatch}, 2},
    };
    for (const auto& [arguments, kernels] : cases) {
        const unsigned before = PatchKernelsCompiled();
        const sim::CommandSignature signature(app->device, 64, arguments, &root);
        ASSERT_EQ(signature.Result(), S_OK);
        EXPECT_EQ(PatchKernelsCompiled() - before, kernels);

        ddi::DebugAddressRange ranges[4]{};
        u32 rangeCount = 4, allocationCount = 0;
        app->device.Call(slot::GetDebugAllocationInfo,
                         ddi::TypedHandle{signature.Handle(), ddi::HandleType::CommandSignature}, &rangeCount,
                         ranges, &allocationCount, nullptr);
        ASSERT_EQ(rangeCount, kernels != 0 ? kernels + 1 : 0);
        for (u32 i = 0; i < kernels; ++i) {
            EXPECT_EQ(Load<sim::KernelMark>(ranges[i].start).magic, sim::KernelMark::Magic);
            EXPECT_EQ(Load<u32>(ranges[kernels].start + 64 * i), static_cast<u32>(ranges[i].start))
                << "descriptor";
        }
    }
}

TEST_F(CommandSignatures, RefuseArgumentsThatHaveNoPlace) {
    const sim::RootSignature root(app->device, OneParameter);
    Arguments tooManyBuffers(33, VertexBuffer(0));
    tooManyBuffers.push_back(Draw);
    const std::pair<Arguments, const sim::RootSignature*> cases[] = {
        {{TwoConstants, Draw}, nullptr},
        {{{Argument::ShaderResourceView}, Dispatch}, nullptr},
        {{{Argument::ConstantBufferView, 1}, Draw}, &root},
        {{{Argument::Constants, 0, 7, 2}, Dispatch}, &root},
        {{{Argument::Constants, 0, 0x40000000, 1}, Draw}, &root},
        {{VertexBuffer(32), Draw}, nullptr},
        {tooManyBuffers, nullptr},
    };
    const std::string alive = runtime.Alive();
    for (const auto& [arguments, rootSignature] : cases) {
        const sim::CommandSignature signature(app->device, 1024, arguments, rootSignature);
        EXPECT_EQ(signature.Result(), E_INVALIDARG);
        EXPECT_EQ(signature.Handle()->object, nullptr);
        EXPECT_EQ(runtime.Alive(), alive);
    }
}

TEST_F(CommandSignatures, FindTheirOwnKernelsInTheShaderCache) {
    const std::pair<Arguments, u32> cases[] = {
        {{TwoConstants, Draw}, 0}, {{TwoConstants, Draw}, 4}, {{ConstantView, Draw}, 0}, {{Dispatch}, 0}};
    for (const bool isWarm : {false, true}) {
        StartOn();
        sim::ProvideShaderCache(app->device);
        for (const auto& [arguments, padding] : cases) {
            const unsigned before = PatchKernelsCompiled();
            Stage stage(*app, arguments, padding);
            EXPECT_EQ(PatchKernelsCompiled() - before, isWarm ? 0u : 2u);
            const std::vector<Record> records = stage.MakeRecords(12);
            const sim::CommandList list = NewList();
            stage.Bind(list);
            stage.CallIndirectly(list, 12, false);
            stage.Probe(list);
            const Work work = RunWork(list);
            ExpectSame(work, DirectWork(stage, records));
        }
    }
}

TEST_F(CommandSignatures, LeaveNothingWhenSomethingFails) {
    const auto create = [&] {
        const sim::CommandSignature signature(app->device, 12, {Dispatch});
        // E_FAIL if it was the compiler module that ran out of memory.
        EXPECT_THAT(signature.Result(), testing::AnyOf(S_OK, E_OUTOFMEMORY, E_FAIL));
        EXPECT_EQ(signature.Handle()->object != nullptr, signature.Result() == S_OK);
    };
    create();  // generates the patch shader, which is done only once
    FailEachCallback(create);
    FailEachAllocation(create);

    for (const int failing : {1, 2, 3}) {
        sim::Compiler().onCall = [failing, calls = 0](unsigned slot) mutable {
            const bool makes = slot == sim::CompilerSlot<&Entries::CreateSignatureProgram>() ||
                               slot == sim::CompilerSlot<&Entries::CompileInternalKernel>();
            if (makes && ++calls == failing) throw std::runtime_error("The compiler fails.");
        };
        EXPECT_EQ(sim::CommandSignature(app->device, 12, {Dispatch}).Result(), E_FAIL);
    }
    sim::Compiler().onCall = nullptr;
}

}  // namespace
}  // namespace indirect_test

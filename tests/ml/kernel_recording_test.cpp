#include "sim/meta_command.h"
#include "sim/modules/instrumentation_control.h"
#include "sim/pipelines.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/kernel_test.h"

namespace BRIVO {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

using KernelRecordingTest = KernelTest;

TEST_F(KernelRecordingTest, EightDispatchesShareOneFrontEndState) {
    const MlKernel kernel = Build(Fill);
    sim::KernelBuffers buffers(app->device);
    std::vector<sim::KernelBuffers::Buffer> outputs;
    const sim::CommandList list = NewList();
    buffers.heap.Bind(list);
    for (u32 i = 0; i < 9; ++i) {
        outputs.push_back(buffers.AddZeros(2 * (i + 1)));
        Record(list, kernel, {outputs[i]}, {i + 1}, {i + 1, 1, 1}, i == 1);
    }

    const sim::Gpu& gpu = Run(list);
    for (u32 i = 0; i < 9; ++i) EXPECT_THAT(outputs[i].Read(), Each(i + 1));
    std::string commands;
    for (const sim::KeptCommand& command : gpu.commands) {
        if (command->Name() == "CmdComputeWalker") commands += std::to_string((*command)[1]);
        if (command->Name() == "CmdKernelDescriptorLoad") commands += 'L';
        if (command->Name() == "CmdPipeFlush" && (*command)[1] == 0x100420) commands += 'F';
    }
    EXPECT_EQ(commands, "L0F1234567L0");
    const sim::Command& frontEnd = *gpu.dispatches[0].state->Find("CmdComputeFrontEnd");
    EXPECT_EQ(frontEnd.Get(CmdComputeFrontEnd::StageDataEntries), 128u);
    EXPECT_EQ(frontEnd.Get(CmdComputeFrontEnd::StageDataEntrySize) * 32, gpu.dispatches[0].indirectDataSize);
}

TEST_F(KernelRecordingTest, KernelsWithScratchMemoryShareOnlyTheirDescriptors) {
    compiler.onKernel = [](auto& kernel, auto&) { kernel.program.head.scratchBytes = 1024; };
    const MlKernel kernels[] = {Build(Fill), Build(Fill)};
    sim::KernelBuffers buffers(app->device);
    const auto output = buffers.AddZeros(2);
    const sim::CommandList list = NewList();
    buffers.heap.Bind(list);
    for (const MlKernel& kernel : kernels) Record(list, kernel, {output}, {1});

    const std::vector<sim::Dispatch>& dispatches = Run(list).dispatches;
    const auto scratchOf = [&](std::size_t i) {
        return dispatches[i].state->Find("CmdComputeFrontEnd")->Get(CmdComputeFrontEnd::Scratch);
    };
    ASSERT_THAT(dispatches, SizeIs(2));
    EXPECT_NE(scratchOf(0), scratchOf(1));
    EXPECT_EQ(dispatches[1].command->Get(CmdComputeWalker::Kernel), 1u);
}

TEST_F(KernelRecordingTest, ArgumentsThatTheKernelHasNoPlaceForAreRefused) {
    const MlKernel kernel = Build(Fill);
    const sim::CommandList list = NewList();
    EXPECT_EQ(Guard([&] { Record(list, kernel, {{}, {}, {}}); }), E_FAIL);
    EXPECT_EQ(Guard([&] { Record(list, kernel, {{}}, std::vector<u32>(20)); }), E_FAIL);
}

TEST_F(KernelRecordingTest, TheInstrumentationToolIsToldOfKernelsAndReplacesThem) {
    static std::vector<u64> told;
    static u32 substitute;
    told.clear();
    Stop();
    const sim::InstrumentationTool tool;
    tool->entries.ReportKernel = [](void*, const auto* report, const void*, u64) {
        told.push_back(report->pipeline);
    };
    tool->entries.NotifyDraw = [](void*, u64 kernel, u64, u64) { told.push_back(kernel); };
    tool->entries.SubstituteKernel = [](auto, auto, auto, auto, auto, auto number, u32* start) {
        if (number == 2) *start = substitute;
    };
    StartOn();
    {
        const MlKernel kernel = Build(Fill), other = Build(Fill);
        substitute = other.State().commands.descriptor.Get(KernelDescriptor::Code);
        sim::KernelBuffers buffers(app->device);
        const sim::CommandList list = NewList();
        buffers.heap.Bind(list);
        for (int i = 0; i < 3; ++i) Record(list, kernel, {buffers.AddZeros(2)}, {1});

        std::vector<bool> wereReplaced;
        for (const sim::Dispatch& dispatch : Run(list).dispatches)
            wereReplaced.push_back(dispatch.OfKernel(KernelDescriptor::Code) == substitute);
        EXPECT_THAT(wereReplaced, ElementsAre(false, true, false));
        const u64 id = kernel.KernelId();
        EXPECT_THAT(told, ElementsAre(id, id + 1, id, id, id));
    }
    Stop();
}

// The tool gets the serials of both, and asks for replacements by them.
TEST_F(KernelRecordingTest, NoKernelSharesItsIdentifierWithAShader) {
    static std::vector<u64> identifiers;
    identifiers.clear();
    Stop();
    const sim::InstrumentationTool tool;
    tool->entries.ReportKernel = [](void*, const auto* report, const void*, u64) {
        identifiers.push_back(report->identifier);
    };
    StartOn();
    {
        const sim::RootSignature signature(app->device, {});
        const sim::Shader shader(app->device, signature, {1});
        const sim::PipelineState first(app->device, signature, shader),
            second(app->device, signature, shader);
        const GemmCreateDesc gemm = ml_test::DescribeGemm();
        const sim::MetaCommand kernels[] = {{app->device, sim::guid::Gemm, &gemm, sizeof gemm},
                                            {app->device, sim::guid::Gemm, &gemm, sizeof gemm}};
    }
    Stop();
    EXPECT_THAT(identifiers, SizeIs(4));
    EXPECT_THAT((std::set(identifiers.begin(), identifiers.end())), SizeIs(4));
}

}  // namespace
}  // namespace BRIVO

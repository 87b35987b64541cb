#include <deque>
#include <set>

#include "sim/shader/token_kernel.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class DispatchTest : public PipelineTest {
  protected:
    sim::PipelineState NewPipeline(const sim::Shader& shader) const {
        return sim::PipelineState(app->device, signature, shader);
    }

    const sim::RootSignature signature{app->device, Signature};
};

TEST_F(DispatchTest, ReadsWhatWasBound) {
    const sim::DescriptorHeap views(app->device, ddi::DescriptorHeapType::Views, 8);
    const sim::DescriptorHeap samplers(app->device, ddi::DescriptorHeapType::Samplers, 4);
    for (u32 i = 0; i < 8; ++i) *reinterpret_cast<u32*>(views.CpuStart() + i * 64) = 0x100 + i;
    for (u32 i = 0; i < 4; ++i) *reinterpret_cast<u32*>(samplers.CpuStart() + i * 16) = 0x200 + i;
    const sim::Shader shader(app->device, signature, {42});
    const sim::PipelineState pipeline = NewPipeline(shader);
    ASSERT_EQ(pipeline.Result(), S_OK);

    const Recorder recorder(*app);
    recorder.SetHeaps({&views, &samplers});
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(signature);
    recorder.SetConstant(7, 1);
    recorder.SetTable(Views, views.GpuStart() + 2 * 64);
    recorder.SetTable(Samplers, samplers.GpuStart() + 3 * 16);
    recorder.SetTable(EmptyTable, 0xBAD);
    recorder.SetView(slot::SetComputeRootConstantBufferView, ConstantBuffer, 0x8000'1234'5000);
    recorder.SetView(slot::SetComputeRootShaderResourceView, Texture, 0xFFFF'0000'1234'6000);
    recorder.Dispatch(2, 3, 4);

    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(1));
    const sim::Dispatch& dispatch = dispatches[0];
    EXPECT_THAT(dispatch.groups, ElementsAre(2, 3, 4));
    EXPECT_EQ(KernelOf(dispatch).code, shader.CodeHash());
    EXPECT_EQ(ConstantOf(dispatch, 0), 0u);
    EXPECT_EQ(ConstantOf(dispatch, 4), 7u);
    const u32 viewOffset = ConstantOf(dispatch, 16) >> sim::shader::ViewNameShift;
    EXPECT_EQ(Load<u32>(dispatch.bases.bindlessSurfaceState + viewOffset), 0x102u);
    EXPECT_EQ(Load<u32>(dispatch.bases.dynamicState + ConstantOf(dispatch, 24)), 0x203u);
    EXPECT_EQ(Load<u64>(dispatch.indirectData + 32), 0xFFFF'8000'1234'5000);
    EXPECT_EQ(Load<u64>(dispatch.indirectData + 40), 0x1234'6000u);
    EXPECT_EQ(Load<u64>(dispatch.indirectData + 48), 0u);
}

// Programs read values that only the driver knows, each at an offset that the program chooses.
TEST_F(DispatchTest, PassesDriverValuesToKernels) {
    static constexpr siblings::ProgramAuxEntry places[] = {{8, {}}, {0, {}}, {16, {}}};
    static constexpr u8 data[] = {0xAB, 0xCD};
    sim::Compiler().onProgram = [](unsigned slot, void* record) {
        if (slot != sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CompileCsProgram>()) return;
        auto& program = *static_cast<siblings::CompiledCsProgram*>(record);
        program.tail.driverConstantSlots = 1;
        program.tail.auxEntries = {places, 3};
        program.tail.heapBase = {1, 0};
        program.tail.addressA = {1, 1};
        program.tail.valueD = {1, 2};
        program.tail.data = {data, sizeof data};
        program.constantBytes += 32;
    };
    const ddi::StaticSampler samplers[] = {
        {.addressW = ddi::TextureAddressMode::Border, .borderColor = ddi::StaticBorderColor::OpaqueWhite},
        {.maxLod = 3}};
    ddi::RootSignatureDescription description = Signature;
    description.samplerCount = 2;
    description.samplers = samplers;
    const sim::RootSignature withSamplers(app->device, description);
    const sim::Shader shader(app->device, withSamplers, {1});
    const sim::PipelineState pipeline(app->device, withSamplers, shader);
    const sim::DescriptorHeap views(app->device, ddi::DescriptorHeapType::Views, 1);

    const Recorder recorder(*app);
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(withSamplers);
    recorder.Dispatch();
    recorder.SetHeaps({&views});
    recorder.Dispatch();

    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(2));
    constexpr u32 Values = 64;  // after the root arguments
    EXPECT_EQ(Load<u64>(dispatches[0].indirectData + Values + 8), 0u);
    const sim::Dispatch& dispatch = dispatches[1];
    EXPECT_EQ(Load<u64>(dispatch.indirectData + Values + 8), dispatch.bases.bindlessSurfaceState.address);
    EXPECT_EQ(Load<u16>(Load<u64>(dispatch.indirectData + Values)), 0xCDABu);

    const u64 sampler = dispatch.bases.dynamicState + ConstantOf(dispatch, Values + 16);
    const u64 border = dispatch.bases.dynamicState + (Load<u32>(sampler + 8) & 0xFFFFC0);
    EXPECT_EQ(Load<f32>(border), 1.0f);
    EXPECT_EQ(Load<u32>(sampler + 32 + 4) >> 8 & 0xFFF, 3u << 8) << "the second sampler follows the first";
}

// A dispatch keeps the constants that it was recorded with.
TEST_F(DispatchTest, KeepsItsConstantsAndPipeline) {
    const sim::Shader first(app->device, signature, {1}), second(app->device, signature, {2});
    const sim::PipelineState one = NewPipeline(first), other = NewPipeline(second);

    const Recorder recorder(*app);
    recorder.Dispatch();  // there is no pipeline yet
    recorder.SetPipeline(one);
    recorder.SetSignature(signature);
    recorder.SetConstant(1);
    recorder.Dispatch();
    recorder.Dispatch(0);
    recorder.SetConstant(2);
    recorder.Dispatch();
    recorder.SetPipeline(other);
    recorder.Dispatch();
    recorder.SetConstant(3);
    recorder.SetPipeline(one);
    recorder.SetSignature(signature);  // keeps the arguments, as it is the same one
    recorder.Dispatch();
    recorder.List().Call(slot::ClearRootArguments);
    recorder.Dispatch();

    std::vector<std::pair<u64, u32>> seen;
    for (const sim::Dispatch& dispatch : Run(recorder))
        seen.emplace_back(KernelOf(dispatch).code, ConstantOf(dispatch));
    const u64 a = first.CodeHash(), b = second.CodeHash();
    EXPECT_THAT(seen, ElementsAre(std::pair(a, 1), std::pair(a, 2), std::pair(b, 2), std::pair(a, 3),
                                  std::pair(a, 0)));
}

TEST_F(DispatchTest, IsReplayedFromBundles) {
    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState pipeline = NewPipeline(shader);
    const Recorder bundle(app->device, app->pool, ddi::CommandListType::Bundle);
    std::vector<u32> values = {4, 5, 6};
    bundle.SetPipeline(pipeline);
    bundle.List().Call(slot::SetComputeRoot32BitConstants, Constants, 2, values.data(), 1);
    bundle.Dispatch(2);
    values.assign(3, 0xBAD);
    bundle.List().Close();

    const Recorder recorder(*app);
    recorder.SetSignature(signature);
    recorder.SetConstant(9);
    recorder.List().Call(slot::ExecuteBundle, bundle.List().Handle());
    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(1));
    for (const auto& [offset, value] : {std::pair(0, 9), std::pair(4, 4), std::pair(8, 5)})
        EXPECT_EQ(ConstantOf(dispatches[0], static_cast<u32>(offset)), static_cast<u32>(value));
}

// Other work in between overwrites the GPU's compute state.
TEST_F(DispatchTest, RestoresItsStateAfterOtherWork) {
    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState pipeline = NewPipeline(shader);
    const Recorder recorder(*app);
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(signature);
    for (u32 i = 0; i < 3; ++i) {
        recorder.SetConstant(i);
        recorder.Dispatch();
        recorder.List().Call(slot::DispatchMesh, 1, 1, 1);  // runs nothing, but begins graphics work
    }
    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(3));
    for (u32 i = 0; i < 3; ++i) {
        EXPECT_EQ(KernelOf(dispatches[i]).code, shader.CodeHash());
        EXPECT_EQ(ConstantOf(dispatches[i]), i);
    }
}

// Up to sixteen kernels with the same needs share one front-end state.
TEST_F(DispatchTest, LoadsSixteenKernelsAtOnce) {
    constexpr u32 Count = 17;
    const sim::Shader shader(app->device, signature, {1});
    std::deque<sim::PipelineState> pipelines;
    const Recorder recorder(*app);
    recorder.SetSignature(signature);
    for (u32 i = 0; i < Count; ++i) {
        recorder.SetPipeline(pipelines.emplace_back(app->device, signature, shader));
        recorder.SetConstant(i);
        recorder.Dispatch();
    }

    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(Count));
    std::set<const sim::Command*> frontEnds;
    for (u32 i = 0; i < Count; ++i) {
        EXPECT_EQ(KernelOf(dispatches[i]).code, shader.CodeHash());
        EXPECT_EQ(ConstantOf(dispatches[i]), i);
        EXPECT_EQ(dispatches[i].command->Get(BRIVO::CmdComputeWalker::Kernel), i % 16);
        frontEnds.insert(dispatches[i].state->Find("CmdComputeFrontEnd"));
    }
    EXPECT_THAT(frontEnds, SizeIs(2));
}

}  // namespace
}  // namespace state_test

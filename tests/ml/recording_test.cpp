#include "cmdlist/command_list.h"
#include "platform/control.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/slots.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"
#include "tests/scene.h"

namespace ml_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A GEMM whose operands have random values.
struct Gemm {
    Gemm(const sim::Device& device, Views& views, const GemmCreateDesc& gemm)
        : operation(device, views, sim::guid::Gemm, BytesOf(gemm)),
          output(operation.Output("Output", gemm.OutputDesc)),
          reference(GemmReference(gemm, operation.Input("A", gemm.ADesc), operation.Input("B", gemm.BDesc),
                                  operation.Input("C", gemm.CDesc))) {}
    void ExpectDone() const { ExpectElements(output, reference); }

    Operation operation;
    TensorData output;
    std::function<Expected(const Index&)> reference;
};

GemmCreateDesc WithManagedB(const Product& product = {}) {
    GemmCreateDesc gemm = DescribeGemm(product);
    gemm.BDesc.Flags = TensorFlags::Managed;
    return gemm;
}

using MetaCommandRecordingTest = MlTest;

TEST_F(MetaCommandRecordingTest, MixesWithDispatchesInListsAndBundles) {
    constexpr ddi::RootParameter Constant{.type = ddi::RootParameter::Constants, .use = {0, 0, 1}};
    const sim::RootSignature signature(app->device, {1, &Constant});
    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState pipeline(app->device, signature, shader);
    const auto bind = [&](const sim::CommandList& list, u32 constant) {
        list.Call(slot::SetPipelineState, pipeline.Handle());
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        list.Call(slot::SetComputeRoot32BitConstant, 0, constant, 0);
    };
    Gemm tiled(app->device, *views, WithManagedB()), vector(app->device, *views, DescribeGemm({4, 1, 20}));
    Gemm bundled(app->device, *views, DescribeGemm({6, 5, 4, "TN"}));

    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle), list = NewList();
    bundled.operation.Execute(bundle);
    bind(bundle, 33);
    bundle.Call(slot::Dispatch, 103, 1, 1);
    bundle.Close();

    views->BindTo(list);
    bind(list, 11);
    list.Call(slot::Dispatch, 101, 1, 1);
    tiled.operation.Initialize(list);
    list.Call(slot::Dispatch, 101, 1, 1);
    tiled.operation.Execute(list);
    bind(list, 22);
    list.Call(slot::Dispatch, 102, 1, 1);
    list.Call(slot::ExecuteBundle, bundle.Handle());
    vector.operation.Execute(list);

    std::vector<u32> constants;
    for (const sim::Dispatch& dispatch : Run(list).dispatches) {
        const bool isApplications = dispatch.groups[0] > 100;
        constants.push_back(isApplications ? Load<u32>(dispatch.indirectData) : 0);
        EXPECT_EQ(dispatch.descriptor == runtime.kernel.gpu.dispatches[0].descriptor, isApplications);
    }
    EXPECT_THAT(constants, ElementsAre(11, 0, 11, 0, 22, 0, 33, 0));
    for (const Gemm* gemm : {&tiled, &vector, &bundled}) gemm->ExpectDone();
}

TEST_F(MetaCommandRecordingTest, MixesWithDrawsInListsAndBundles) {
    const sim::Scene scene(*app);
    Gemm tiled(app->device, *views, WithManagedB()), vector(app->device, *views, DescribeGemm({4, 1, 20}));
    Gemm bundled(app->device, *views, DescribeGemm({6, 5, 4, "TN"}));
    const auto draw = [](const sim::CommandList& list) {
        list.Call(slot::DrawIndexedInstanced, 3, 1, 0, 0, 0);
    };

    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle), list = NewList();
    bundled.operation.Execute(bundle);
    bundle.Call(slot::SetPipelineState, scene.pipeline.Handle());
    bundle.Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
    draw(bundle);
    bundle.Close();

    scene.Bind(list);
    views->BindTo(list);
    list.Call(slot::SetGraphicsRoot32BitConstant, sim::SceneArguments::Constants, 77, 0);
    draw(list);
    tiled.operation.Initialize(list);
    draw(list);
    tiled.operation.Execute(list);
    list.Call(slot::SetPipelineState, scene.pipeline.Handle());  // as the runtime does after a meta-command
    draw(list);
    list.Call(slot::ExecuteBundle, bundle.Handle());
    vector.operation.Execute(list);

    const std::vector<sim::Draw> draws = Run(list).draws;
    ASSERT_EQ(draws.size(), 4u);
    EXPECT_EQ(sim::ArgumentsOf(draws[0]).constants[0], 77u);
    for (const sim::Draw& later : draws) EXPECT_THAT(sim::Differences(draws[0], later), IsEmpty());
    std::string order;
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdComputeWalker") order += 'M';
        if (std::ranges::count(draws, command, &sim::Draw::command) != 0) order += 'D';
    }
    EXPECT_EQ(order, "DMDMDMDM");
    for (const Gemm* gemm : {&tiled, &vector, &bundled}) gemm->ExpectDone();
}

TEST_F(MetaCommandRecordingTest, ASelectionForMachineLearningIsWrittenEvenInTheComputePipeline) {
    const sim::CommandList list = NewList();
    auto& inside = BRIVO::ObjectFromHandle<BRIVO::CommandList>(list.Handle());
    inside.SwitchCommandBuffer(BRIVO::BufferKind::Compute);
    for (const bool isForMachineLearning : {true, false}) {
        inside.state.selection.SelectPipeline(BRIVO::ComputeMode, *inside.streams.Selected(),
                                              inside.device.switches, isForMachineLearning);
    }
    Run(list);
    std::vector<u32> selections;
    for (const auto& command : CommandsNamed("CmdPipelineSelect")) selections.push_back((*command)[0]);
    EXPECT_THAT(selections, ElementsAre(0x69041312, 0x69049312, 0x69041310));
}

TEST_F(MetaCommandRecordingTest, BundlesKeepParametersOfUnknownSize) {
    Gemm gemm(app->device, *views, DescribeGemm());
    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle), list = NewList();
    std::vector<u64> handles = gemm.operation.Handles(Stage::Execution);
    bundle.Call(slot::ExecuteMetaCommand, gemm.operation.Command().Handle(), handles.data(), 0);
    bundle.Close();
    std::ranges::fill(handles, 0);
    views->BindTo(list);
    list.Call(slot::ExecuteBundle, bundle.Handle());
    Run(list);
    gemm.ExpectDone();
}

TEST_F(MetaCommandRecordingTest, RecordsNothingWithoutItsParameters) {
    Gemm gemm(app->device, *views, WithManagedB());
    HandleRecord* const command = gemm.operation.Command().Handle();
    const std::vector<u64> handles = gemm.operation.Handles(Stage::Execution);
    const sim::CommandList list = NewList();
    list.Call(slot::InitializeMetaCommand, command, handles.data(), 0);
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
    for (const auto entry : {slot::InitializeMetaCommand, slot::ExecuteMetaCommand}) {
        list.Call(entry, nullptr, handles.data(), 48);
        list.Call(entry, command, nullptr, 48);
        list.Call(entry, command, handles.data(), 32);
        EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG, E_INVALIDARG, E_INVALIDARG));
    }
    EXPECT_THAT(Run(list).dispatches, IsEmpty());
}

TEST_F(MetaCommandRecordingTest, ExecutionAllocatesOnlyForTheListToGrow) {
    Gemm gemm(app->device, *views, DescribeGemm());
    const sim::CommandList list = NewList();
    const std::vector<u64> handles = gemm.operation.Handles(Stage::Execution);
    u32 allocating = 0;
    for (int i = 0; i < 1000; ++i) {
        sim::TakeAllocationCount();
        list.Call(slot::ExecuteMetaCommand, gemm.operation.Command().Handle(), handles.data(), 0);
        allocating += sim::TakeAllocationCount() != 0;
    }
    EXPECT_LT(allocating, 30u);
}

TEST_F(MetaCommandRecordingTest, AnEqualOperatorIsNotCompiledAgain) {
    const auto compilesOf = [&](const GemmCreateDesc& description) {
        const unsigned before = sim::KernelCompiler().compiles;
        Gemm gemm(app->device, *views, description);
        InitializeAndExecute(gemm.operation);
        gemm.ExpectDone();
        return sim::KernelCompiler().compiles - before;
    };
    GemmCreateDesc activated = WithManagedB();
    activated.Attributes.Activation = Activated(ActivationFunction::Relu);
    sim::ProvideShaderCache(app->device);
    EXPECT_EQ(compilesOf(WithManagedB()), 2u);
    EXPECT_EQ(compilesOf(WithManagedB()), 0u);
    EXPECT_EQ(compilesOf(activated), 1u) << "the copy kernel is the same";

    Restart();  // like a later process, which finds only the runtime's cache
    sim::ProvideShaderCache(app->device);
    EXPECT_EQ(compilesOf(WithManagedB()), 0u);
}

TEST_F(MetaCommandRecordingTest, CreationFailsWithoutTheCompilerModule) {
    platform::control::SetModuleFolders({});
    EXPECT_EQ(Create(sim::guid::Gemm, DescribeGemm()).Result(), E_FAIL);
}

}  // namespace
}  // namespace ml_test

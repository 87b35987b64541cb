#include "ddi/debug_allocations.h"
#include "ddi/object_types.h"
#include "ddi/pipeline_state.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using BRIVO::HandleRecord;
using siblings::ShaderCompilerEntryTable;
using testing::ElementsAre;
using testing::IsEmpty;

using CreationTest = PipelineTest;

TEST_F(CreationTest, ShadersOfAllStagesKeepTheirCompilerObjects) {
    const struct {
        slot::CreateShaderSlot create;
        unsigned compileSlot;
    } stages[] = {
        {slot::CreateVertexShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileVsShader>()},
        {slot::CreatePixelShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompilePsShader>()},
        {slot::CreateGeometryShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileGsShader>()},
        {slot::CreateHullShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileHsShader>()},
        {slot::CreateDomainShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileDsShader>()},
        {slot::CreateAmplificationShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileAsShader>()},
        {slot::CreateMeshShader, sim::CompilerSlot<&ShaderCompilerEntryTable::CompileMsShader>()},
    };
    const sim::RootSignature signature(app->device, Signature);
    for (const auto& stage : stages) {
        const sim::Shader shader(app->device, signature, {stage.create.number}, stage.create);
        EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), IsEmpty());
        EXPECT_EQ(sim::Compiler().calls[stage.compileSlot], 1u) << stage.create.number;
        EXPECT_NE(sim::Compiler().Problems(), "");
    }
}

TEST_F(CreationTest, ReportsErrors) {
    const sim::Device& device = app->device;
    const sim::PrivateMemory memory;

    const u32 code[] = {0x00050051, 2};
    const ddi::CreateShaderArguments withoutSignature{{.code = code}, {}};
    device.Call(slot::CreateComputeShader, &withoutSignature, memory.Handle());
    EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), ElementsAre(E_INVALIDARG));

    const ddi::CreateRootSignatureArguments withoutDescription{};
    EXPECT_EQ(device.Call(slot::CreateRootSignature, &withoutDescription, memory.Handle()), E_INVALIDARG);
    EXPECT_EQ(device.Call(slot::CreatePipelineState, nullptr, memory.Handle(), 0), E_INVALIDARG);

    const auto sizeFor = [&](const u32* shaderCode) {
        const ddi::CreateShaderArguments arguments{{.code = shaderCode}, {}};
        return device.Call(slot::CalcPrivateShaderSize, &arguments);
    };
    EXPECT_EQ(sizeFor(code), sizeof(HandleRecord));
    EXPECT_EQ(sizeFor(nullptr), 0u);
}

// Older interfaces pass less, and in another order.
TEST_F(CreationTest, WorksInOlderInterfaces) {
    const u32 code[] = {0x00050051, 3, 42};
    const ddi::DescriptorRangeV1 ranges[] = {{ddi::DescriptorRangeType::Samplers, 1, 0, 0, 0},
                                             {ddi::DescriptorRangeType::ShaderResources, 1, 0, 0, 0}};
    const ddi::RootParameterV1 oldParameters[] = {
        {.type = RootParameter::Constants, .use = {0, 0, 3}, .visibility = 0},
        {.type = RootParameter::DescriptorTable, .table = {1, &ranges[0]}, .visibility = 0},
        {.type = RootParameter::DescriptorTable, .table = {1, &ranges[1]}, .visibility = 0},
        {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0xBAD}, .visibility = 0}};
    const ddi::RootSignatureDescriptionV1 oldDescription{4, oldParameters, 0, nullptr, 0};

    unsigned compiles = 0;
    for (const u64 interface : {ddi::Interface2, ddi::Interface10, ddi::Interface20}) {
        SCOPED_TRACE(testing::Message() << std::hex << interface);
        const sim::Device device(app->adapter, {interface << 32 | 8 << 16});
        const sim::PrivateMemory signature, shader, pipeline;
        const ddi::PipelineStateDescription description{.computeShader = shader.Handle(),
                                                        .rootSignature = signature.Handle()};
        if (interface == ddi::Interface2) {
            const ddi::OlderCreateRootSignatureArguments forSignature{&oldDescription};
            EXPECT_EQ(device.Call(slot::OlderCreateRootSignature, &forSignature, signature.Handle()), S_OK);
            EXPECT_THAT(sim::Compiler().last.signatureFlags, ElementsAre(1, 3, 2))
                << "everything is volatile in the old version";
            device.Call(slot::OldestCreateComputeShader, code, signature.Handle(), shader.Handle(), 7);
            const ddi::OlderCreatePipelineStateArguments forPipeline{pipeline.Handle(), description};
            EXPECT_EQ(device.Call(slot::OldestCreatePipelineState, &forPipeline), S_OK);
        } else {
            const ddi::CreateRootSignatureArguments forSignature{2, &Signature};
            EXPECT_EQ(device.Call(slot::CreateRootSignature, &forSignature, signature.Handle()), S_OK);
            const ddi::CreateShaderArguments forShader{
                {.rootSignature = signature.Handle(), .code = code, .creationFlags = 7}, {}};
            device.Call(slot::CreateComputeShader, &forShader, shader.Handle());
            EXPECT_EQ(
                device.Call(slot::CreatePipelineState, &description, pipeline.Handle(), runtime.NewHandle()),
                S_OK);
        }
        EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), IsEmpty());
        EXPECT_EQ(sim::Compiler().Calls<&ShaderCompilerEntryTable::CompileCsProgram>(), ++compiles);
        device.Call(slot::DestroyPipelineState, pipeline.Handle());
        device.Call(slot::DestroyShader, shader.Handle());
        device.Call(slot::DestroyRootSignature, signature.Handle());
    }
}

TEST_F(CreationTest, DebuggingToolsFindThePrograms) {
    const sim::RootSignature signature(app->device, Signature);
    for (const u32 body : {1, 2}) {
        const sim::Shader shader(app->device, signature, {body});
        const sim::PipelineState pipeline(app->device, signature, shader);
        ddi::DebugAddressRange ranges[2]{};
        ddi::DebugAllocation allocations[2]{};
        u32 rangeCount = 2, allocationCount = 2;
        app->device.Call(slot::GetDebugAllocationInfo,
                         ddi::TypedHandle{pipeline.Handle(), ddi::HandleType::PipelineState}, &rangeCount,
                         ranges, &allocationCount, allocations);
        ASSERT_EQ(rangeCount, 1u);
        EXPECT_EQ(allocationCount, 1u);
        EXPECT_EQ(Load<sim::KernelMark>(ranges[0].start).code, shader.CodeHash());
        EXPECT_EQ(allocations[0].size, ranges[0].end - ranges[0].start);
    }
}

}  // namespace
}  // namespace state_test

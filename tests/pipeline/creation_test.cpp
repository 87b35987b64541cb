#include "ddi/debug_allocations.h"
#include "ddi/object_types.h"
#include "ddi/pipeline_state.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using BRIVO::HandleRecord;
using siblings::CompilerEntries;
using testing::ElementsAre;
using testing::IsEmpty;

using CreationTest = PipelineTest;

TEST_F(CreationTest, ShadersOfAllStagesAreTheCompilersUntilTheyGo) {
    const struct {
        u32 slot;
        unsigned compileSlot;
    } stages[] = {
        {16, sim::CompilerSlot<&CompilerEntries::CompileVsShader>()},
        {17, sim::CompilerSlot<&CompilerEntries::CompilePsShader>()},
        {18, sim::CompilerSlot<&CompilerEntries::CompileGsShader>()},
        {23, sim::CompilerSlot<&CompilerEntries::CompileHsShader>()},
        {24, sim::CompilerSlot<&CompilerEntries::CompileDsShader>()},
        {118, sim::CompilerSlot<&CompilerEntries::CompileAsShader>()},
        {119, sim::CompilerSlot<&CompilerEntries::CompileMsShader>()},
    };
    const sim::RootSignature signature(app->device, Signature);
    for (const auto& stage : stages) {
        const sim::Shader shader(app->device, signature, {stage.slot}, stage.slot);
        EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), IsEmpty());
        EXPECT_EQ(sim::Compiler().calls[stage.compileSlot], 1u) << stage.slot;
        EXPECT_NE(sim::Compiler().Complaints(), "");
    }
}

TEST_F(CreationTest, TellsOfMistakes) {
    const sim::FunctionTable& core = app->device.core;
    HandleRecord* const device = app->device.Handle();
    const sim::PrivateMemory memory;
    using Create = HRESULT(HandleRecord*, const void*, HandleRecord*, u64);

    const u32 code[] = {0x00050051, 2};
    const ddi::CreateShaderArguments withoutSignature{{.code = code}, {}};
    core.Entry<Create>(19)(device, &withoutSignature, memory.Handle(), 0);
    EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), ElementsAre(E_INVALIDARG));

    const ddi::CreateRootSignatureArguments withoutDescription{};
    EXPECT_EQ(core.Entry<Create>(55)(device, &withoutDescription, memory.Handle(), 0), E_INVALIDARG);
    EXPECT_EQ(core.Entry<Create>(34)(device, nullptr, memory.Handle(), 0), E_INVALIDARG);

    const auto sizeFor = [&](const u32* shaderCode) {
        const ddi::CreateShaderArguments arguments{{.code = shaderCode}, {}};
        return core.Entry<std::size_t(HandleRecord*, const void*)>(15)(device, &arguments);
    };
    EXPECT_EQ(sizeFor(code), sizeof(HandleRecord));
    EXPECT_EQ(sizeFor(nullptr), 0u);
}

// Older interfaces pass less, and in another order.
TEST_F(CreationTest, WorksInOlderInterfaces) {
    const u32 code[] = {0x00050051, 3, 42};
    const ddi::DescriptorRangeV1 range{ddi::DescriptorRangeType::Samplers, 1, 0, 0, 0};
    const ddi::RootParameterV1 oldParameters[] = {
        {.type = RootParameter::Constants, .use = {0, 0, 3}, .visibility = 0},
        {.type = RootParameter::DescriptorTable, .table = {1, &range}, .visibility = 0},
        {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0xBAD}, .visibility = 0}};
    const ddi::RootSignatureDescriptionV1 oldDescription{3, oldParameters, 0, nullptr, 0};

    unsigned compiles = 0;
    for (const u64 interface : {0xC0002, 0xC000A, 0xC0014}) {
        SCOPED_TRACE(testing::Message() << std::hex << interface);
        const sim::Device device(app->adapter, {interface << 32 | 8 << 16});
        const sim::FunctionTable& core = device.core;
        const sim::PrivateMemory signature, shader, pipeline;
        const auto create = [&]<class... Arguments>(u32 slot, Arguments... arguments) {
            return core.Entry<HRESULT(HandleRecord*, Arguments...)>(slot)(device.Handle(), arguments...);
        };
        const ddi::PipelineStateDescription description{.computeShader = shader.Handle(),
                                                        .rootSignature = signature.Handle()};
        if (interface == 0xC0002) {
            const ddi::OlderCreateRootSignatureArguments forSignature{&oldDescription};
            EXPECT_EQ(create(55, &forSignature, signature.Handle()), S_OK);
            create(19, &code[0], signature.Handle(), shader.Handle(), u64{0}, u32{7});
            const ddi::OlderCreatePipelineStateArguments forPipeline{pipeline.Handle(), description};
            EXPECT_EQ(create(34, &forPipeline), S_OK);
        } else {
            const ddi::CreateRootSignatureArguments forSignature{2, &Signature};
            EXPECT_EQ(create(55, &forSignature, signature.Handle()), S_OK);
            const ddi::CreateShaderArguments forShader{
                {.rootSignature = signature.Handle(), .code = code, .word = 7}, {}};
            create(19, &forShader, shader.Handle());
            EXPECT_EQ(create(34, &description, pipeline.Handle(), runtime.NewHandle()), S_OK);
        }
        EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), IsEmpty());
        EXPECT_EQ(sim::Compiler().Calls<&CompilerEntries::CompileCsProgram>(), ++compiles);
        for (const auto& [slot, object] :
             {std::pair(35, &pipeline), std::pair(25, &shader), std::pair(56, &signature)}) {
            core.Entry<void(HandleRecord*, HandleRecord*)>(static_cast<std::size_t>(slot))(device.Handle(),
                                                                                           object->Handle());
        }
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
        app->device.core.Entry<void(HandleRecord*, ddi::TypedHandle, u32*, ddi::DebugAddressRange*, u32*,
                                    ddi::DebugAllocation*)>(91)(
            app->device.Handle(), ddi::TypedHandle{pipeline.Handle(), ddi::HandleType::PipelineState},
            &rangeCount, ranges, &allocationCount, allocations);
        ASSERT_EQ(rangeCount, 1u);
        EXPECT_EQ(allocationCount, 1u);
        EXPECT_EQ(Load<sim::KernelMark>(ranges[0].start).code, shader.CodeHash());
        EXPECT_EQ(allocations[0].size, ranges[0].end - ranges[0].start);
    }
}

}  // namespace
}  // namespace state_test

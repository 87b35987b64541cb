#include <thread>

#include "tests/failures.h"
#include "tests/pipeline/injection_test.h"
#include "tests/pipeline/library_test.h"

namespace state_test {
namespace {

using BRIVO::ExtensionFunction;
using sim::DrawInputs;
using testing::IsEmpty;

// For each stage, where a request has the offset of its container. The container's size follows.
constexpr u64 StageFields[] = {56, 104, 88, 120, 72};

Bytes StageContainer(const ShaderTraits& traits) {
    const Words code = sim::CodeOf(traits);
    Words words{base::Load<u32>("DXBC"),
                0,
                0,
                0,
                0,
                1,
                0,
                1,
                36,
                base::Load<u32>("SHEX"),
                static_cast<u32>(code.size() * sizeof(u32))};
    words.insert(words.end(), code.begin(), code.end());
    const u8* bytes = reinterpret_cast<const u8*>(words.data());
    return {bytes, bytes + words.size() * sizeof(u32)};
}

ShaderTraits InjectedShader(u32 stage) {
    return {.name = 100 + stage};
}

void AskForStages(BRIVO::RequestBuffer& request, const Words& stages,
                  u32 function = ExtensionFunction::PipelineState2) {
    constexpr u64 Payload = 32;
    for (const u64 field : StageFields) request.Write(field, std::array<u64, 2>{});
    for (const u32 stage : stages) {
        const Bytes container = StageContainer(InjectedShader(stage));
        const u64 offset = 513 * (stage + 1);
        request.Write(StageFields[stage], std::array<u64, 2>{offset, container.size()});
        for (u64 i = 0; i < container.size(); ++i) request.Write(Payload + offset + i, container[i]);
    }
    EXPECT_EQ(request.Send(function, "RESCEXTNFUNC", 312), S_OK);
}

class InjectedStagesTest : public InjectionTest {
  protected:
    using Codes = std::array<u64, 5>;

    // The hash of the code that each stage of a draw runs; 0 for stages that are off.
    Codes CodesDrawnBy(const sim::Scene& scene, const sim::PipelineState& pipeline) {
        constexpr u32 OnePointPatches = 33;
        const sim::CommandList list = NewList();
        scene.Bind(list);
        list.Call(slot::SetPipelineState, pipeline.Handle());
        if (DriverObject(pipeline).Has(BRIVO::Stage::Hull)) list.Call(slot::IaSetTopology, OnePointPatches);
        list.Call(slot::SetGraphicsRoot32BitConstant, sim::SceneArguments::Constants, 77, 0);
        list.Call(slot::DrawInstanced, 3, 1, 0, 0);
        const sim::Draw& draw = ApplicationTest::Run(list).draws.at(0);
        Codes codes{};
        for (u32 i = 0; i < codes.size(); ++i) {
            if (draw.inputs->stages[i].kernels.empty()) continue;
            codes[i] = sim::KernelOf(draw, DrawInputs::Stage(i)).code;
            EXPECT_EQ(sim::ArgumentsOf(draw, DrawInputs::Stage(i)).constants[0], 77u);
        }
        return codes;
    }
    static Codes Expected(const GraphicsDescription& own, const Words& injected = {}) {
        Codes codes{};
        u32 i = 0;
        for (const auto& traits : {own.vertex, own.hull, own.domain, own.geometry, own.pixel})
            codes[i++] = traits ? sim::CodeHashOf(*traits) : 0;
        for (const u32 stage : injected) codes[stage] = sim::CodeHashOf(InjectedShader(stage));
        return codes;
    }
};

TEST_F(InjectedStagesTest, RunInPlaceOfTheApplicationsOnceAndReachNoCache) {
    const sim::Scene scene(*app);
    ProvideShaderCache(app->device);
    app->device.SetBackgroundProcessingMode(0);
    BRIVO::RequestBuffer request(app->device);
    const struct {
        GraphicsDescription own;
        Words injected;
        u32 function = ExtensionFunction::PipelineState2;
    } cases[] = {
        {{}, {DrawInputs::Pixel}, ExtensionFunction::PipelineState},
        {AllStages(), {DrawInputs::Vertex, DrawInputs::Domain}},
        {AllStages(), {0, 1, 2, 3, 4}},
        {{.pixel = std::nullopt}, {DrawInputs::Geometry, DrawInputs::Pixel}},
    };
    for (const auto& [own, injected, function] : cases) {
        const sim::GraphicsParts parts(app->device, scene.signature, own);
        runtime.shaderCache.clear();
        AskForStages(request, injected, function);
        const sim::PipelineState pipeline(app->device, parts.Description());
        ASSERT_EQ(pipeline.Result(), S_OK);
        EXPECT_THAT(runtime.shaderCache, IsEmpty());
        EXPECT_EQ(&DriverObject(pipeline).TwinOrSelf(), &DriverObject(pipeline));
        EXPECT_EQ(runtime.RunBackgroundWork(), 0u) << "a twin would run the application's shaders";
        EXPECT_EQ(CodesDrawnBy(scene, pipeline), Expected(own, injected));
        EXPECT_EQ(CodesDrawnBy(scene, {app->device, parts.Description()}), Expected(own));
        runtime.DiscardBackgroundWork();
    }
}

TEST_F(InjectedStagesTest, GoIntoAPipelineWithAMeshShader) {
    ProvideShaderCache(app->device);
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsParts parts(app->device, signature, MeshStages());
    const sim::PipelineState cached(app->device, parts.Description());
    BRIVO::RequestBuffer request(app->device);
    AskForStages(request, {DrawInputs::Pixel});
    const sim::PipelineState pipeline(app->device, parts.Description());
    EXPECT_EQ(
        base::Load<sim::KernelMark>(DriverObject(pipeline).programs.pixel->Compiled().kernels[0].data).code,
        sim::CodeHashOf(InjectedShader(DrawInputs::Pixel)));
    EXPECT_EQ(u32{sim::Compiler().last.linked.releaseMask}, 1u);
    EXPECT_EQ(runtime.shaderCache.size(), 1u);
}

TEST_F(InjectedStagesTest, ARefusedRequestIsUsedUpToo) {
    const sim::Scene scene(*app);
    const sim::GraphicsParts parts(app->device, scene.signature, {});
    BRIVO::RequestBuffer request(app->device);
    const auto resultWith = [&](u64 field, u64 value) {
        AskForStages(request, {DrawInputs::Vertex, DrawInputs::Pixel});
        request.Write(field, value);
        return sim::PipelineState(app->device, parts.Description()).Result();
    };
    constexpr u64 Offset = StageFields[DrawInputs::Pixel], Size = Offset + 8;
    for (const u64 offset : {u64{1}, u64{4096 - 40}, ~u64{0} - 31})
        EXPECT_EQ(resultWith(Offset, offset), E_INVALIDARG);
    for (u64 size = 1; size < StageContainer({}).size(); ++size)
        EXPECT_EQ(resultWith(Size, size), E_INVALIDARG);
    EXPECT_EQ(resultWith(Size, ~u64{0}), E_INVALIDARG);
    EXPECT_EQ(CodesDrawnBy(scene, {app->device, parts.Description()}), Expected({}));
}

TEST_F(InjectedStagesTest, FailuresLeaveNothing) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsParts parts(app->device, signature, AllStages());
    BRIVO::RequestBuffer request(app->device);
    const std::string held = sim::Compiler().Problems();
    for (const sim::FailureKind& kind :
         {sim::FailingCalls("call of the compiler", sim::Compiler()), sim::FailingAllocations()}) {
        u64 refusals = 0;
        sim::FailEachInTurn(kind, [&](u64 n) {
            AskForStages(request, {0, 1, 2, 3, 4});
            kind.begin(n);
            const HRESULT result = sim::PipelineState(app->device, parts.Description()).Result();
            const bool hasFailed = kind.end();
            EXPECT_THAT(result, testing::AnyOf(S_OK, E_FAIL, E_OUTOFMEMORY));
            EXPECT_TRUE(hasFailed || result == S_OK);
            EXPECT_EQ(sim::Compiler().Problems(), held);
            refusals += result != S_OK;
            return hasFailed;
        });
        EXPECT_GT(refusals, 10u);
    }
}

// A new request takes precedence over the library's programs. Programs that were injected earlier are stored
// in the library.
TEST_F(InjectedStagesTest, TakePrecedenceOverALibraryAndAreStoredInIt) {
    const sim::Scene scene(*app);
    const sim::GraphicsParts parts(app->device, scene.signature, {});
    BRIVO::RequestBuffer request(app->device);
    const sim::PipelineLibrary first(app->device);
    AskForStages(request, {DrawInputs::Vertex});
    first.Add({app->device, parts.Description()}, 0);

    const Bytes serialized = first.Serialize();
    const sim::PipelineLibrary library(app->device, serialized);
    AskForStages(request, {DrawInputs::Pixel});
    EXPECT_EQ(CodesDrawnBy(scene, library.Load(parts.Description(), 0)), Expected({}, {DrawInputs::Pixel}));
    EXPECT_EQ(CodesDrawnBy(scene, library.Load(parts.Description(), 0)), Expected({}, {DrawInputs::Vertex}));
}

TEST_F(InjectedStagesTest, AKernelFromSourceComesOutOfALibraryOnlyWithItsRequest) {
    Objects objects(app->device);
    const Injection kernel{
        Injection::OpenClSource,
        BytesOfText("__kernel void k(__global uint* a, uint b, __global uint* c) { c[0] = a[0] + b; }"),
        "-DLWS_SIZE_X=1"};
    const sim::PipelineLibrary first(app->device);
    first.Add(objects.Inject(kernel), 0);
    const Bytes serialized = first.Serialize();
    const sim::PipelineLibrary library(app->device, serialized);
    const ddi::PipelineStateDescription description{.computeShader = objects.shader.Handle(),
                                                    .rootSignature = objects.signature.Handle()};
    EXPECT_EQ(library.Load(description, 0).Result(), E_INVALIDARG);
    objects.Ask(kernel);
    EXPECT_EQ(library.Load(description, 0).Result(), S_OK);
}

using InjectedStagesThreadsTest = InjectedStagesTest;

TEST_F(InjectedStagesThreadsTest, ARequestWaitsForAGraphicsPipelineOfItsOwnThread) {
    const sim::Scene scene(*app);
    const sim::GraphicsParts parts(app->device, scene.signature, {});
    Objects objects(app->device);
    AskForStages(objects.request, {DrawInputs::Pixel});
    EXPECT_EQ(CodeRunBy(objects, objects.Create()), objects.shader.CodeHash());
    std::thread([&] {
        EXPECT_EQ(CodesDrawnBy(scene, {app->device, parts.Description()}), Expected({}));
    }).join();
    EXPECT_EQ(CodesDrawnBy(scene, {app->device, parts.Description()}), Expected({}, {DrawInputs::Pixel}));
}

}  // namespace
}  // namespace state_test

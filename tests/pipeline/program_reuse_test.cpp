#include <thread>

#include "shader/program_storage.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using siblings::ShaderCompilerEntryTable;
using testing::IsEmpty;
using testing::SizeIs;

unsigned Compiles() {
    return sim::Compiler().Calls<&ShaderCompilerEntryTable::CompileCsProgram>();
}

// Stands for one process: a device with the runtime's shader cache, and one shader.
struct Process {
    explicit Process(const sim::Application& app) : device(app.adapter) { ProvideShaderCache(device); }
    HRESULT CreatePipeline() const { return sim::PipelineState(device, signature, shader).Result(); }

    sim::Device device;
    sim::RootSignature signature{device, Signature};
    sim::Shader shader{device, signature, {1, 2, 3}};
};

using ProgramReuseTest = PipelineTest;
using ProgramReuseThreads = PipelineTest;

TEST_F(ProgramReuseTest, CompilesAProgramOnce) {
    for (int process = 0; process < 2; ++process) {
        const Process running(*app);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(running.CreatePipeline(), S_OK);
        EXPECT_EQ(Compiles(), 1u);
    }
    EXPECT_THAT(runtime.shaderCache, SizeIs(1));
}

TEST_F(ProgramReuseTest, AnotherRootSignatureMeansAnotherProgram) {
    const Process process(*app);
    std::vector<RootParameter> parameters(std::begin(Parameters), std::end(Parameters));
    for (const u32 constants : {3, 4}) {
        parameters[Constants].use.extra = constants;
        const sim::RootSignature signature(process.device,
                                           {std::size(Parameters), parameters.data(), 0, nullptr, 0});
        EXPECT_EQ(sim::PipelineState(process.device, signature, process.shader).Result(), S_OK);
    }
    EXPECT_EQ(Compiles(), 2u);
}

// Runs without the runtime's cache, whose keys leave out some of what the compiler is given.
TEST_F(ProgramReuseTest, PipelineStatesShareAProgramOnlyWhenTheCompilerIsGivenTheSame) {
    const struct {
        u32 word;
        ShaderHash128 hash;
        u32 signatureFlags;
        bool isShared;
    } cases[] = {{0, {}, 0, true}, {1, {}, 0, false}, {0, {1, 0}, 0, false}, {0, {}, 1, false}};
    const u32 code[] = {0x00050051, 3, 42};
    const sim::RootSignature firstSignature(app->device, Signature);
    const sim::Shader firstShader(app->device, firstSignature, {code[2]});
    const sim::PipelineState first(app->device, firstSignature, firstShader);
    const std::string held = sim::Compiler().Problems();
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        EXPECT_EQ(sim::Compiler().Problems(), held) << "a program has outlived its last user";
        const sim::RootSignature signature(
            app->device, {std::size(Parameters), Parameters, 0, nullptr, row.signatureFlags});
        const ddi::CreateShaderArguments arguments{
            {.rootSignature = signature.Handle(), .code = code, .creationFlags = row.word}, row.hash};
        const sim::PrivateMemory shader;
        app->device.Call(slot::CreateComputeShader, &arguments, shader.Handle());
        const unsigned before = Compiles();
        {
            const sim::PipelineState pipeline(
                app->device, {.computeShader = shader.Handle(), .rootSignature = signature.Handle()});
        }
        EXPECT_EQ(Compiles() == before, row.isShared);
        app->device.Call(slot::DestroyShader, shader.Handle());
    }
}

TEST_F(ProgramReuseTest, AStoredProgramThatTheCompilerCannotHaveMadeIsCompiledAgain) {
    using siblings::CompiledCsProgram;
    static constexpr siblings::ProgramAuxEntry Places[] = {{24, {}}, {28, {}}};
    constexpr auto requestAddressAt = [](CompiledCsProgram& program, u8 place) {
        program.constantBytes += 32;
        program.tail.driverConstantSlots = 1;
        program.tail.auxEntries = {Places, std::size(Places)};
        program.tail.heapBase = {1, place};
    };
    const struct {
        const char* name;
        std::function<void(CompiledCsProgram&)> change;
        bool isTaken;
    } cases[] = {
        {"an address at the end of its constants", [=](auto& program) { requestAddressAt(program, 0); },
         true},
        {"an address past their end", [=](auto& program) { requestAddressAt(program, 1); }, false},
        {"no kernel", [](auto& program) { program.kernels[0].count = 0; }, false},
        {"another command for the front end", [](auto& program) { program.frontEnd[0] = 0; }, false},
        {"another one for the walker", [](auto& program) { program.walker[0] += 1; }, false},
        {"zeros", [](auto& program) { program = {}; }, false},
    };
    { EXPECT_EQ(Process(*app).CreatePipeline(), S_OK); }
    std::vector<u8>& value = runtime.shaderCache.begin()->second;
    const auto whole = BRIVO::DeserializeStageDescs<CompiledCsProgram>(value);
    for (const auto& row : cases) {
        CompiledCsProgram program = whole->record;
        row.change(program);
        value = BRIVO::SerializeStageDescs(program);
        const unsigned before = Compiles();
        EXPECT_EQ(Process(*app).CreatePipeline(), S_OK);
        EXPECT_EQ(Compiles() == before, row.isTaken) << row.name;
    }
}

TEST_F(ProgramReuseTest, ADamagedCacheValueMeansACompileAtWorst) {
    { EXPECT_EQ(Process(*app).CreatePipeline(), S_OK); }
    ASSERT_THAT(runtime.shaderCache, SizeIs(1));
    std::vector<u8>& value = runtime.shaderCache.begin()->second;
    const std::vector<u8> whole = value;

    const auto createFrom = [&](std::vector<u8> damaged) {
        value = std::move(damaged);
        const Process process(*app);
        const sim::PipelineState pipeline(process.device, process.signature, process.shader);
        EXPECT_EQ(pipeline.Result(), S_OK);
        const sim::CommandAllocator allocator(process.device);
        const sim::CommandPool pool(process.device, allocator);
        const Recorder recorder(process.device, pool);
        recorder.SetPipeline(pipeline);
        recorder.SetSignature(process.signature);
        recorder.Dispatch();
        EXPECT_THAT(recorder.List().TakeErrors(), IsEmpty());
    };
    for (std::size_t size = 1; size < whole.size(); size += 37) {
        const unsigned before = Compiles();
        createFrom({whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size)});
        EXPECT_EQ(Compiles(), before + 1) << size << " bytes are left";
    }
    for (std::size_t i = 0; i < whole.size(); ++i) {
        std::vector<u8> damaged = whole;
        damaged[i] ^= 0xFF;
        createFrom(damaged);
        if (HasFailure()) FAIL() << "byte " << i << " is wrong";
    }
}

TEST_F(ProgramReuseThreads, ThatNeedTheSameProgramCompileItOnce) {
    const Process process(*app);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int k = 0; k < 20; ++k) EXPECT_EQ(process.CreatePipeline(), S_OK);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(Compiles(), 1u);
}

}  // namespace
}  // namespace state_test

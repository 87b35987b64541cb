#include <thread>

#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using siblings::ShaderCompilerEntryTable;
using testing::IsEmpty;
using testing::SizeIs;

unsigned Compiles() {
    return sim::Compiler().Calls<&ShaderCompilerEntryTable::CompileCsProgram>();
}

// A device with the runtime's shader cache, and one shader. Several of them, one after another, are like
// processes that follow each other.
struct Process {
    explicit Process(const sim::Application& app) : device(app.adapter) { LendShaderCache(device); }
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

TEST_F(ProgramReuseThreads, ThatWantTheSameProgramWaitForOne) {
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

#include <thread>

#include "platform/control.h"
#include "tests/ml/kernel_test.h"
#include "tests/pipeline/pipeline_test.h"

namespace BRIVO {
namespace {

using enum MlKernelCodeKind;
using state_test::ProvideShaderCache;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

constexpr const char* KzFill = R"(
    #include <kz/kz.h>
    #include <kz/kztl.h>
    KZ_KERNEL fill(kz::Buffer output, uint value) { kz::Store(output, 4 * kz::LocalId(kz::Z), value); })";

class KernelBuildTest : public KernelTest {
  protected:
    KernelBuildTest() { ProvideShaderCache(app->device); }

    void ExpectFills(const MlKernel& kernel) {
        sim::KernelBuffers buffers(app->device);
        const auto output = buffers.AddZeros(3);
        const sim::CommandList list = NewList();
        buffers.heap.Bind(list);
        Record(list, kernel, {output}, {77});
        Run(list);
        EXPECT_THAT(output.Read(), ElementsAre(77, 77, 0));
    }
};

TEST_F(KernelBuildTest, TheModuleGetsTextOptionsAndCommandLine) {
    ExpectFills(Build(Fill, " -DUNUSED=1"));
    EXPECT_EQ(compiler.last.code, std::string(Fill) + '\0');
    EXPECT_EQ(compiler.last.options, " -DUNUSED=1");
    EXPECT_EQ(compiler.last.commandLine.size(), 135u);
    EXPECT_TRUE(compiler.last.takesViews);

    // The simulated module finds its own result in the build folder, so clang does not run again.
    runtime.shaderCache.clear();
    compiler.clangRuns = 0;
    Build(Fill, " -DUNUSED=1");
    EXPECT_EQ(compiler.compiles, 2u);
    EXPECT_EQ(compiler.clangRuns, 0u);
    EXPECT_EQ(compiler.initializations, 1u);
}

TEST_F(KernelBuildTest, AKernelIsFoundAgainByItsCodeItsKeyAndTheGpu) {
    const auto build = [&](const char* text, const std::string& key) {
        const unsigned before = compiler.compiles;
        bool madeOptions = false;
        const MlKernel kernel(DriverDevice(), Code(text), MlKernel::KeyOf(key),
                              [&] { return madeOptions = true, ""; });
        EXPECT_EQ(compiler.compiles - before, madeOptions);
        ExpectFills(kernel);
        return std::pair(madeOptions, kernel.KernelId());
    };
    const auto [isCompiled, first] = build(Fill, "sixsix");
    EXPECT_TRUE(isCompiled);
    EXPECT_EQ(build(Fill, "sixsix"), std::pair(false, first + 1));
    EXPECT_FALSE(build(Fill, std::string("sixsix\0", 7)).first) << "zeros fill the last word of a key";
    EXPECT_TRUE(build(Fill, "sixsiy").first);
    EXPECT_TRUE(build(Fill, std::string(5000, 'a')).first);
    EXPECT_TRUE(build(Fill, std::string(4999, 'a') + 'b').first);
    EXPECT_TRUE(build((std::string("  ") + Fill).c_str(), "sixsix").first);

    for (const u32 platformCode : {1210, 33, 1210}) {
        StartOn(sim::FrontEnd().With(sim::BlockWord::PlatformCode, platformCode));
        ProvideShaderCache(app->device);
        build(Fill, "of a GPU");
    }
    EXPECT_EQ(compiler.compiles, 7u);
}

TEST_F(KernelBuildTest, ADamagedValueOfTheCacheIsAMiss) {
    using Damage = void (*)(siblings::CompiledCsProgram&);
    Build(Fill);
    for (const Damage damage : std::initializer_list<Damage>{
             [](auto& program) { program.constantBytes = 0; },
             [](auto& program) { program.constantBytes += 32; },
             [](auto& program) { program.interfaceDescriptor[7] = 200; },
             [](auto& program) { program.walker[0] = 0; },
             [](auto& program) { program.tail.heapBase = {1, 0}; },
         }) {
        ASSERT_THAT(runtime.shaderCache, SizeIs(1));
        damage(*reinterpret_cast<siblings::CompiledCsProgram*>(runtime.shaderCache.begin()->second.data()));
        compiler.compiles = 0;
        ExpectFills(Build(Fill));
        Build(Fill);
        EXPECT_EQ(compiler.compiles, 1u);
    }
}

TEST_F(KernelBuildTest, KzSourceIsCompiledForTheAdaptersGpu) {
    const std::pair<u32, const char*> targets[] = {
        {24, " -mcpu=ZUV "}, {29, " -mcpu=WOFTA "}, {1210, " -mcpu=PRESK "}, {1274, ""}};
    for (const auto& [platformCode, target] : targets) {
        StartOn(sim::FrontEnd().With(sim::BlockWord::PlatformCode, platformCode));
        ProvideShaderCache(app->device);
        compiler.compiles = 0;
        for (int i = 0; i < 2; ++i) {
            const MlKernel kernel(DriverDevice(), Code(KzFill, KzSource), "-DLWS_SIZE_Z=2 -I \" \"");
            ExpectFills(kernel);
            EXPECT_EQ(kernel.KernelId(), 0u);
        }
        EXPECT_EQ(compiler.compiles, 1u);
        EXPECT_EQ(compiler.last.options,
                  std::string("-DLWS_SIZE_Z=2 -I \" \" -kzc -I . -I .\\include\\kz ") + target);
        EXPECT_EQ(compiler.last.code, KzFill) << "without the terminating zero";
        EXPECT_FALSE(compiler.last.takesViews);
    }
}

TEST_F(KernelBuildTest, KzSourceIsRefusedForAGpuThatItsCompilerDoesNotKnow) {
    for (const u32 platformCode : {21, 28, 32, 1269}) {
        StartOn(sim::FrontEnd().With(sim::BlockWord::PlatformCode, platformCode));
        EXPECT_EQ(ResultOfBuilding(Code(KzFill, KzSource), "-DLWS_SIZE_Z=2"), DXGI_ERROR_UNSUPPORTED)
            << platformCode;
    }
    EXPECT_EQ(compiler.compiles, 0u);
}

TEST_F(KernelBuildTest, BinariesTakeTheirArgumentsWhereTheirTokensSay) {
    for (const bool comeFirst : {false, true}) {
        const std::vector<u8> binary =
            compiler.Precompile(Fill, "", {.argumentsComeFirst = comeFirst, .isForMetaCommand = true});
        const MlKernel kernel(DriverDevice(), {binary, Binary}, " -DCL_BIN=1");
        ExpectFills(kernel);
        EXPECT_EQ(kernel.State().argumentOffsets[1], comeFirst ? 8 : 32);
        EXPECT_EQ(kernel.State().argumentBytes, 64u);
        EXPECT_EQ(compiler.last.options, " -DCL_BIN=1 -clbin ");
    }
}

TEST_F(KernelBuildTest, ABinaryThatAsksForAddressesAndViewsIsRefused) {
    const std::vector<u8> binary = compiler.Precompile(Fill, "", {});
    EXPECT_EQ(ResultOfBuilding({binary, Binary}, " -DCL_BIN=1"), DXGI_ERROR_UNSUPPORTED);
}

TEST_F(KernelBuildTest, CodeThatGivesNoKernelIsRefusedAndNotStored) {
    const struct {
        KernelCode code;
        const char* options;
        HRESULT result;
        const char* error;
    } cases[] = {
        {Code("__kernel void broken() { nothing(); }x"), "", E_FAIL, "error"},
        {Code("void absent(void); __kernel void calls() { absent(); }"), "", E_FAIL, "absent"},
        {Code("broken", KzSource), "", DXGI_ERROR_UNSUPPORTED, "error"},
        {Code(Fill, Binary), " -DCL_BIN=1", DXGI_ERROR_UNSUPPORTED, "not a precompiled kernel"},
        {Code(Fill, MlKernelCodeKind{1}), "", DXGI_ERROR_UNSUPPORTED, ""},
    };
    for (const auto& [code, options, result, error] : cases) {
        EXPECT_EQ(ResultOfBuilding(code, options), result);
        EXPECT_THAT(compiler.TakeErrors(), HasSubstr(error));
    }
    EXPECT_THAT(runtime.shaderCache, IsEmpty());
}

TEST_F(KernelBuildTest, AModuleThatFailsIsTriedAgain) {
    platform::control::SetModuleFolders({});
    compiler.refusesToInitialize = true;
    EXPECT_EQ(ResultOfBuilding(Code(Fill)), E_FAIL);
    platform::control::SetModuleFolders({sim::Machine::ModuleFolder()});
    EXPECT_EQ(ResultOfBuilding(Code(Fill)), E_FAIL);
    compiler.refusesToInitialize = false;
    for (const auto failing :
         {sim::KernelCompilerControl::Call::Initialize, sim::KernelCompilerControl::Call::Compile}) {
        compiler.onCall = [failing](auto call) {
            if (call == failing) throw std::bad_alloc();
        };
        EXPECT_EQ(ResultOfBuilding(Code(Fill)), E_FAIL);
    }
    compiler.onCall = [](auto call) {
        if (call == sim::KernelCompilerControl::Call::Release) throw std::bad_alloc();
    };
    ExpectFills(Build(Fill));
}

using KernelBuildThreadsTest = KernelTest;

TEST_F(KernelBuildThreadsTest, TheFirstBuildsOpenTheModuleOnceAndKeepTheirModes) {
    std::vector<MlKernel> kernels(4);
    {
        std::vector<std::jthread> threads;
        for (std::size_t i = 0; i < kernels.size(); ++i) {
            threads.emplace_back([&, i] {
                kernels[i] = i % 2 == 0 ? Build(Fill)
                                        : MlKernel(DriverDevice(), Code(KzFill, KzSource), "-DLWS_SIZE_Z=2");
            });
        }
    }
    EXPECT_EQ(compiler.initializations, 1u);
    sim::KernelBuffers buffers(app->device);
    for (const MlKernel& kernel : kernels) {
        const auto output = buffers.AddZeros(2);
        const sim::CommandList list = NewList();
        buffers.heap.Bind(list);
        Record(list, kernel, {output}, {5});
        Run(list);
        EXPECT_THAT(output.Read(), ElementsAre(5, 5));
    }
}

}  // namespace
}  // namespace BRIVO

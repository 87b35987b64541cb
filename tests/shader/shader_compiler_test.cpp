#include "shader/shader_compiler.h"

#include <gtest/gtest.h>

#include "platform/control.h"
#include "shader/program.h"
#include "sim/modules/compiler_control.h"
#include "tests/fixture.h"

namespace BRIVO {
namespace {

class ShaderCompilerTest : public sim::SimulatorTest {
  protected:
    static HRESULT Open(const ddi::FrontEndAdapterBlock& block = {}) {
        return Guard([&] { ShaderCompiler(block, 0, false); });
    }
};

TEST_F(ShaderCompilerTest, PassesTheAdaptersDescriptionToTheModule) {
    ddi::FrontEndAdapterBlock block{};
    block.platform.deviceId = 0x1234;
    block.features[0] = 7;
    block.hardware[0] = 8;
    const ShaderCompiler compiler(block, 0xABC, true);

    const auto& last = sim::Compiler().last;
    EXPECT_EQ(last.open.interfaceVersion, 0x000C0002u);
    EXPECT_EQ(last.platform.deviceId, 0x1234);
    EXPECT_EQ(last.platformArgs.profileFlags, 0xABCu);
    EXPECT_EQ(last.platformArgs.features[0], 7u);
    EXPECT_EQ(last.platformArgs.hardware[0], 8u);
    EXPECT_TRUE(last.initOptions.isInstrumented);
}

TEST_F(ShaderCompilerTest, CompilesForTwoProductsAsForAThirdOne) {
    struct Platform {
        u32 code;
        u32 family;
    };
    const std::pair<Platform, Platform> cases[] = {
        {{0x7FFFFFFE, 5}, {1274, 3081}},
        {{1277, 5}, {1274, 3081}},
        {{1274, 5}, {1274, 5}},
        {{18, 9}, {18, 9}},
    };
    for (const auto& [adapter, module] : cases) {
        ddi::FrontEndAdapterBlock block{};
        block.platform.platformCode = adapter.code;
        block.platform.productFamily = adapter.family;
        ASSERT_EQ(Open(block), S_OK);
        for (const ddi::PlatformDescription& seen :
             {sim::Compiler().last.open.platform, sim::Compiler().last.platform}) {
            EXPECT_EQ(u32{seen.platformCode}, module.code);
            EXPECT_EQ(u32{seen.productFamily}, module.family);
        }
    }
}

TEST_F(ShaderCompilerTest, FailsWithoutAWorkingModule) {
    sim::Compiler().refusesToInitialize = true;
    EXPECT_EQ(Open(), E_FAIL);
    sim::Compiler().refusesToInitialize = false;
    sim::Compiler().onCall = [](unsigned) { throw 1; };
    EXPECT_EQ(Open(), E_FAIL);
    sim::Compiler().onCall = nullptr;

    ddi::FrontEndAdapterBlock inDriverFolder{};
    inDriverFolder.moduleSwitches = ddi::ModuleSwitches::InDriverFolder;
    EXPECT_EQ(Open(inDriverFolder), E_FAIL) << "there is none in the driver's own folder";
    platform::control::SetModuleFolders({});
    EXPECT_EQ(Open(), E_FAIL);
}

TEST_F(ShaderCompilerTest, AFailureOfTheModuleIsAFailedCall) {
    const ShaderCompiler compiler({}, 0, false);
    sim::Compiler().onCall = [](unsigned) { throw std::runtime_error("from the module"); };
    const siblings::LayoutSelector selector = siblings::LayoutSelector::Views();
    EXPECT_EQ(Guard([&] {
                  compiler.CallCompilerEntry<&ShaderCompilerEntryTable::QueryRootLayoutOffset>(5u, &selector);
              }),
              E_FAIL);
    // Closing fails as well, but that is not reported.
}

// The code of a shader: its version, its length in words, and one more word.
constexpr u32 Code[] = {0x00050051, 3, 42};

TEST_F(ShaderCompilerTest, ReleasesEveryKindOfProgram) {
    using E = ShaderCompilerEntryTable;
    const ShaderCompiler compiler({}, 0, false);
    const ShaderHash128 hash{1, 2};
    const siblings::SignatureProgram* none = nullptr;
    const void* signatures = nullptr;

    const auto vertex = Compile<&E::CompileVsShader>(compiler, Code, &hash, none, 0u);
    const auto hull = Compile<&E::CompileHsShader>(compiler, Code, &hash, none, signatures, 0u);
    const auto domain = Compile<&E::CompileDsShader>(compiler, Code, &hash, none, signatures, 0u);
    const auto geometry = Compile<&E::CompileGsShader>(compiler, Code, &hash, none, signatures, 0u);
    const auto pixel = Compile<&E::CompilePsShader>(compiler, Code, &hash, none, 0u);
    const auto amplification = Compile<&E::CompileAsShader>(compiler, Code, &hash, none, signatures, 0u);
    const auto mesh = Compile<&E::CompileMsShader>(compiler, Code, &hash, none, signatures, 0u);

    siblings::GraphicsCompileInputs inputs{};
    inputs.shaders = {vertex.record.head.moduleProgram, hull.record.head.moduleProgram,
                      domain.record.head.moduleProgram, geometry.record.head.moduleProgram,
                      pixel.record.head.moduleProgram};
    const auto pixelStage = Compile<&E::CompilePsStage>(compiler, &inputs);
    const auto geometryStage = Compile<&E::CompileGsStage>(compiler, &inputs);
    const auto domainStage = Compile<&E::CompileDsStage>(compiler, &inputs);
    const auto hullStage = Compile<&E::CompileHsStage>(compiler, &inputs);
    const auto vertexStage = Compile<&E::CompileVsStage>(compiler, &inputs);
    EXPECT_EQ(vertexStage.record.vertexShader[0], 0x78100007u);

    siblings::LinkedCompileInput linked{};
    linked.common.meshShader = mesh.record.head.moduleProgram;
    linked.common.amplificationShader = amplification.record.head.moduleProgram;
    const siblings::PipelineDescription description{};
    const auto pipeline = MakeProgram<&E::ReleaseGraphicsPrograms>(compiler, [&](auto stages) {
        compiler.CallCompilerEntry<&E::CompileGraphicsPipeline>(&linked, stages, none, &description);
    });
    EXPECT_NE(u32{pipeline.record.mesh.kernels[0].count}, 0u);

    const siblings::CsCompileOptions options{};
    const auto compute = Compile<&E::CompileCsProgram>(compiler, Code, &hash, none, 0u, &options);
    const auto kernel = BuildKernelBinaryRecord(compiler, nullptr, compute);
    const auto context = Compile<&E::CreateDeviceContext>(compiler, 2u);
    EXPECT_NE(context.record->size, 0u);
    EXPECT_NE(sim::Compiler().Problems(), "") << "the driver keeps all of it until the end of this test";
}

TEST_F(ShaderCompilerTest, ACopyOfAProgramKeepsItsMemory) {
    const ShaderCompiler compiler({}, 0, false);
    const ShaderHash128 hash{};
    const siblings::CsCompileOptions options{};
    Program<siblings::CompiledCsProgram> copy;
    {
        const auto original = Compile<&ShaderCompilerEntryTable::CompileCsProgram>(
            compiler, Code, &hash, static_cast<siblings::SignatureProgram*>(nullptr), 0u, &options);
        copy = original;
    }
    const siblings::Kernel kernel = copy.record.kernels[0];
    EXPECT_EQ(base::Load<sim::KernelMark>(kernel.data).code, CityHash64(Code, sizeof Code));
    EXPECT_NE(sim::Compiler().Problems(), "");
    copy = {};
    EXPECT_EQ(sim::Compiler().Problems(), "");
}

}  // namespace
}  // namespace BRIVO

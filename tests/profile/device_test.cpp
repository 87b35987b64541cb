#include "ddi/format.h"
#include "sim/graphics_pipeline.h"
#include "sim/installed_profile.h"
#include "tests/pipeline/pipeline_test.h"

// What a profile changes on a device, as the runtime and the GPU see it.

namespace {

class ProfileOfDeviceTest : public state_test::PipelineTest {
  protected:
    ~ProfileOfDeviceTest() override { Stop(); }  // before the profile is removed

    // Ends the application, and installs the profile of another program.
    void Install(const char* program) {
        Stop();
        installed_.emplace(program);
    }

    std::optional<sim::InstalledProfile> installed_;
};

TEST_F(ProfileOfDeviceTest, SomeProgramsMayUsePackedFormatsInMoreWays) {
    const auto supportOfPackedFormat = [this] {
        u32 support = 0;
        app->device.Call(slot::CheckFormatSupport, ddi::Format::R10G10B10A2_UINT, &support);
        return support;
    };
    EXPECT_EQ(supportOfPackedFormat(), 0x1001Au);
    Install("HaloInfinite");
    StartOn();
    EXPECT_EQ(supportOfPackedFormat(), 0x1001Au | 0x20200);
}

TEST_F(ProfileOfDeviceTest, SingleShadersAreReplacedAndCompiledForAWidth) {
    constexpr ShaderHash128 Replaced{1, 2}, Untouched{1, 3};
    const u32 replacement[] = {0x00050051, 3, 7};
    Install("Game");
    installed_->profile.replacements = {{Replaced, reinterpret_cast<u64>(replacement)}};
    installed_->profile.simdWidths = {{Replaced, 16}};
    StartOn();

    const sim::RootSignature signature(app->device, state_test::Signature);
    for (const ShaderHash128& hash : {Replaced, Untouched}) {
        const bool isReplaced = hash == Replaced;
        const sim::Shader shader(app->device, signature, {static_cast<u32>(hash.high)},
                                 slot::CreateComputeShader, hash);
        const sim::PipelineState pipeline(app->device, signature, shader);
        EXPECT_EQ(u32{sim::Compiler().last.compute.simdWidth}, isReplaced ? 16u : 0u);
        const state_test::Recorder recorder(*app);
        recorder.SetPipeline(pipeline);
        recorder.SetSignature(signature);
        recorder.Dispatch();
        const auto& dispatches = Run(recorder);
        ASSERT_EQ(dispatches.size(), 1u);
        EXPECT_EQ(KernelOf(dispatches[0]).code,
                  isReplaced ? CityHash64(replacement, sizeof replacement) : shader.CodeHash());
    }
}

TEST_F(ProfileOfDeviceTest, OfTheGraphicsStagesOnlyPixelShadersAreReplaced) {
    constexpr ShaderHash128 OfAllShaders{};  // the shaders of a `GraphicsPipeline` have no hash
    const sim::ShaderTraits other{9};
    const std::vector<u32> replacement = sim::CodeOf(other);
    Install("Game");
    installed_->profile.replacements = {{OfAllShaders, reinterpret_cast<u64>(replacement.data())}};
    installed_->profile.simdWidths = {{OfAllShaders, 16}};
    StartOn();

    const sim::RootSignature signature(app->device, state_test::Signature);
    const sim::GraphicsDescription description;
    ASSERT_EQ(sim::GraphicsPipeline(app->device, signature, description).Result(), S_OK);
    const siblings::GraphicsCompileInputs& seen = sim::Compiler().last.graphics;
    EXPECT_EQ(u64{seen.pixelHashes.bytecodeHash}, sim::CodeHashOf(other));
    EXPECT_EQ(u64{seen.vertexHashes.bytecodeHash}, sim::CodeHashOf(*description.vertex));
    EXPECT_EQ(u32{seen.pixelSimdWidth}, 16u);
}

}  // namespace

#include "shader/compute_compiler.h"

#include <gtest/gtest.h>

#include "sim/modules/compiler_control.h"
#include "sim/runtime/runtime.h"
#include "tests/fixture.h"

namespace BRIVO {
namespace {

constexpr u32 Code[] = {0x00050051, 3, 42};
constexpr u32 OtherCode[] = {0x00050051, 3, 43};
constexpr u32 Quick = 3;

// A device that uses the runtime's cache. A test may create several, one after the other, to stand for
// several processes.
struct Device {
    explicit Device(sim::Runtime& runtime, CompileSettings settings = {})
        : cache(runtime.NewHandle(), ddi::DdiVersion::Of(ddi::Interface20), false),
          compute(compiler, cache, settings) {
        cache.SetCallbacks(&runtime.shaderCacheCallbacks);
    }
    ShaderCompiler compiler{{}, 0, false};
    ProgramCache cache;
    ComputeCompiler compute;
};

class ComputeCompilerTest : public sim::SimulatorTest {
  protected:
    static unsigned Compiles() {
        return sim::Compiler().Calls<&ShaderCompilerEntryTable::CompileCsProgram>();
    }
    static sim::KernelMark Mark(const ComputeProgramState& program) {
        return base::Load<sim::KernelMark>(siblings::Kernel{program.program.record.kernels[0]}.data);
    }

    sim::Runtime runtime_;
    ComputeSource source_{
        .bytecode = Code, .bytecodeHash = CityHash64(Code, sizeof Code), .shaderHash = {1, 2}};
};

TEST_F(ComputeCompilerTest, CompilesAProgramOnce) {
    for (int process = 0; process < 2; ++process) {
        Device device(runtime_);
        for (int i = 0; i < 2; ++i) {
            const ComputeProgramState program = device.compute.CompileComputeShader(source_, {});
            EXPECT_EQ(Mark(program).code, source_.bytecodeHash);
            EXPECT_EQ(u32{program.program.record.defaultConstants.count}, 32u);
        }
        EXPECT_EQ(Compiles(), 1u);
    }
    Device updated(runtime_, {.moduleStamps = {0, 1}});
    updated.compute.CompileComputeShader(source_, {});
    EXPECT_EQ(Compiles(), 2u) << "a new compiler module";
}

// A pipeline state starts with a quick program unless the final one is there already.
TEST_F(ComputeCompilerTest, PrefersTheFinalProgram) {
    {
        Device device(runtime_);
        const ComputeProgramState quick =
            device.compute.CompileComputeShader(source_, {.compileMode = Quick});
        EXPECT_EQ(quick.compileMode, Quick);
        EXPECT_EQ(Mark(quick).compileMode, Quick);
        EXPECT_EQ(Mark(device.compute.CompileComputeShader(source_, {})).compileMode, 0u);
    }
    Device device(runtime_);
    const ComputeProgramState final = device.compute.CompileComputeShader(source_, {.compileMode = Quick});
    EXPECT_EQ(final.compileMode, 0u);
    EXPECT_EQ(Mark(final).compileMode, 0u);
    EXPECT_EQ(Compiles(), 2u);
}

TEST_F(ComputeCompilerTest, NeverCachesSomeShaders) {
    Device device(runtime_);
    source_.bytecodeHash = 0x246A50AB665B496F;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(device.compute.CompileComputeShader(source_, {.compileMode = Quick}).compileMode, 0u);
    EXPECT_EQ(Compiles(), 2u);
    EXPECT_TRUE(runtime_.Calls().empty());
}

TEST_F(ComputeCompilerTest, FollowsTheApplicationsProfile) {
    Device device(runtime_, {.widensKnownShaders = true});
    const siblings::OptionEntry option{1, 2, 3, 4, 5};
    const ComputeTarget target{.compileMode = Quick, .options = {&option, 1}};
    const auto& seen = sim::Compiler().last.compute;

    device.compute.CompileComputeShader(source_, target);
    EXPECT_EQ(u32{seen.simdWidth}, 0u);
    EXPECT_EQ(u32{seen.compileMode}, Quick);
    EXPECT_EQ(u32{seen.entries.count}, 1u);

    source_.shaderHash = {0xF54BABCFD0B08C1B, 0x0ACFDA59288390CD};
    source_.bytecodeHash = 5;
    device.compute.CompileComputeShader(source_, target);
    EXPECT_EQ(u32{seen.simdWidth}, 32u);
    EXPECT_EQ(u32{seen.compileMode}, 0u);
    EXPECT_EQ(u32{seen.entries.count}, 0u);

    source_.simdWidth = 16;
    source_.bytecodeHash = 6;
    source_.replacementBytecode = OtherCode;
    const ComputeProgramState replaced = device.compute.CompileComputeShader(source_, target);
    EXPECT_EQ(u32{seen.simdWidth}, 16u);
    EXPECT_EQ(Mark(replaced).code, CityHash64(OtherCode, sizeof OtherCode));
}

TEST_F(ComputeCompilerTest, AReplacementIsCompiledEvenIfTheCachedProgramIsUsed) {
    Device device(runtime_);
    for (const u32 mode : {Quick, 0u}) {
        source_.replacementBytecode = nullptr;
        device.compute.CompileComputeShader(source_, {.compileMode = mode});
        source_.replacementBytecode = OtherCode;
        const unsigned before = Compiles();
        EXPECT_EQ(Mark(device.compute.CompileComputeShader(source_, {.compileMode = mode})).code,
                  source_.bytecodeHash);
        EXPECT_EQ(Compiles(), before + 1);
    }
}

// The runtime's cache outlives the driver that filled it, so the words of a key keep their order.
TEST_F(ComputeCompilerTest, TheKeyHasItsWordsInOrder) {
    Device device(runtime_, {.moduleStamps = {0x2'00000001, 0x4'00000003}});
    source_.bytecodeHash = 0x6'00000005;
    const auto keyOf = [&](const ComputeTarget& target) -> u64 {
        return device.compute.CompileComputeShader(source_, target).program.record.head.programKey;
    };
    const u32 least[] = {383, 1, 2, 3, 4, 5, 6, 0, 0};
    EXPECT_EQ(keyOf({}), CityHash64(least, sizeof least));

    const siblings::SignatureProgram signature{};
    const siblings::OptionEntry option{1, 2, 3, 4, 5};
    const u64 options = CityHash64(&option, 20);
    const u32 most[] = {
        383, 1, 2, 3, 4, 5, 6, 0, 7, 8, static_cast<u32>(options), static_cast<u32>(options >> 32), Quick};
    EXPECT_EQ(keyOf({.signature = &signature,
                     .signatureHash = 0x8'00000007,
                     .compileMode = Quick,
                     .options = {&option, 1}}),
              CityHash64(most, sizeof most));
}

TEST_F(ComputeCompilerTest, AStoredProgramNeedsNoCompiler) {
    Program<siblings::CompiledCsProgram> stored;
    stored.record.constantBytes = 96;
    source_.fromLibrary = std::make_shared<decltype(stored)>(stored);
    Device device(runtime_);
    EXPECT_EQ(u32{device.compute.CompileComputeShader(source_, {.compileMode = Quick})
                      .program.record.constantBytes},
              96u);
    EXPECT_EQ(Compiles(), 0u);
}

TEST_F(ComputeCompilerTest, EachFailureOfTheModuleLeavesNothingBehind) {
    Device device(runtime_);
    // Each round lets another call of the module fail: the compile, the creation of the kernel, the release
    // of the compiled program.
    for (int failing = 1; failing <= 3; ++failing) {
        int call = 0;
        sim::Compiler().onCall = [&](unsigned) {
            if (++call == failing) throw std::runtime_error("from the module");
        };
        EXPECT_EQ(Guard([&] { device.compute.CompileComputeShader(source_, {}); }),
                  failing < 3 ? E_FAIL : S_OK);
    }
    sim::Compiler().onCall = nullptr;
}

}  // namespace
}  // namespace BRIVO

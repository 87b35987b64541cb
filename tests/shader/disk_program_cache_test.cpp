#include "shader/disk_program_cache.h"

#include <sys/wait.h>
#include <unistd.h>

#include "core/device.h"
#include "platform/control.h"
#include "shader/program_cache.h"
#include "tests/pipeline/pipeline_test.h"

namespace BRIVO {
namespace {

class DiskProgramCacheTest : public sim::ApplicationTest {
  protected:
    DiskProgramCacheTest() {
        std::filesystem::create_directories(machine.DriveC() / "me/Local");
        platform::control::SetLocalAppDataFolder("C:\\me\\Local");
        set.entries.push_back({.name = "gemm", .blob = {Code, sizeof Code}});
    }

    const ProgramCache& Cache() const { return *ObjectFromHandle<Device>(app->device.Handle()).programCache; }
    auto Load(u64 key) const { return Cache().LoadProgramFromShaderCache<KernelSet>(0, key); }
    bool HasFiles() const { return std::filesystem::exists(machine.DriveC() / "me/LocalLow"); }

    static constexpr u8 Code[] = {1, 2, 3};
    static constexpr u64 Key = 0x1122334455667788;
    KernelSet set;
};

TEST_F(DiskProgramCacheTest, TheNextProcessFindsAKernelSet) {
    {
        state_test::ProvideShaderCache(app->device);
        const sim::RootSignature signature(app->device, state_test::Signature);
        const sim::Shader shader(app->device, signature, {1});
        EXPECT_EQ(sim::PipelineState(app->device, signature, shader).Result(), S_OK);
        EXPECT_FALSE(HasFiles()) << "only kernel sets open the disk cache";
    }
    const pid_t process = fork();
    if (process == 0) {
        const bool wasMissing = Load(Key).isMissing;
        Cache().StoreProgramInShaderCache(0, Key, set);
        Stop();
        _exit(wasMissing ? 0 : 1);
    }
    int status = -1;
    waitpid(process, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(HasFiles());

    const auto found = Load(Key).program;
    EXPECT_FALSE(Load(Key ^ u64{1} << 63).program);
    Stop();  // the loaded set stays valid: it has memory of its own
    ASSERT_TRUE(found && found->record.entries.size() == 1);
    const KernelSetEntry& entry = found->record.entries[0];
    EXPECT_STREQ(entry.name, "gemm");
    EXPECT_THAT(std::span(entry.blob.data, entry.blob.count), testing::ElementsAreArray(Code));
}

TEST_F(DiskProgramCacheTest, ADeviceWithoutADiskCacheFindsNothing) {
    platform::control::SetAccount(platform::Account::Unknown);
    Cache().StoreProgramInShaderCache(0, Key, set);
    EXPECT_FALSE(Load(Key).program);
    EXPECT_FALSE(HasFiles());
}

}  // namespace
}  // namespace BRIVO

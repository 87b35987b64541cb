#include "shader/disk_program_cache.h"

#include <sys/wait.h>
#include <unistd.h>

#include "core/device.h"
#include "platform/control.h"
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

    DiskProgramCache& Cache() const { return *ObjectFromHandle<Device>(app->device.Handle()).diskCache; }
    bool HasFiles() const { return std::filesystem::exists(machine.DriveC() / "me/LocalLow"); }

    static constexpr u8 Code[] = {1, 2, 3};
    static constexpr u64 Key = 0x1122334455667788;
    KernelSet set;
};

TEST_F(DiskProgramCacheTest, TheNextProcessFindsAKernelSet) {
    {
        state_test::LendShaderCache(app->device);
        const sim::RootSignature signature(app->device, state_test::Signature);
        const sim::Shader shader(app->device, signature, {1});
        EXPECT_EQ(sim::PipelineState(app->device, signature, shader).Result(), S_OK);
        EXPECT_FALSE(HasFiles()) << "only kernel sets open the disk cache";
    }
    const pid_t process = fork();
    if (process == 0) {
        const bool wasMissing = !Cache().LoadProgramFromDiskCache(Key);
        Cache().StoreProgramToDiskCache(Key, set);
        Stop();
        _exit(wasMissing ? 0 : 1);
    }
    int status = -1;
    waitpid(process, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(HasFiles());

    const auto found = Cache().LoadProgramFromDiskCache(Key);
    EXPECT_FALSE(Cache().LoadProgramFromDiskCache(Key ^ u64{1} << 63));
    Stop();  // the set has bytes of its own
    ASSERT_TRUE(found && found->record.entries.size() == 1);
    const KernelSet::Entry& entry = found->record.entries[0];
    EXPECT_STREQ(entry.name, "gemm");
    EXPECT_THAT(std::span(entry.blob.data, entry.blob.count), testing::ElementsAreArray(Code));
}

TEST_F(DiskProgramCacheTest, ADeviceWithoutOneMissesAndGoesOn) {
    platform::control::SetAccount(platform::Account::Unknown);
    Cache().StoreProgramToDiskCache(Key, set);
    EXPECT_FALSE(Cache().LoadProgramFromDiskCache(Key));
    EXPECT_FALSE(HasFiles());
}

}  // namespace
}  // namespace BRIVO

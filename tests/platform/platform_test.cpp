#include <gtest/gtest.h>

#include "platform/control.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "platform/path.h"

namespace platform {
namespace {

class PlatformTest : public testing::Test {
  protected:
    void TearDown() override { control::Reset(); }
};

TEST_F(PlatformTest, PathsAreConvertedToHostPathsAndBack) {
    control::SetDriveFolder('C', "/tmp/disk");
    EXPECT_EQ(HostPath("c:\\a b\\x.dll"), "/tmp/disk/a b/x.dll");
    EXPECT_EQ(SystemPath("/tmp/disk/a b/x.dll"), "C:\\a b\\x.dll");
    EXPECT_EQ(SystemPath("/usr/lib/x"), "Z:\\usr\\lib\\x");
    EXPECT_EQ(HostPath("Z:\\usr\\lib\\x"), "/usr/lib/x");
    EXPECT_EQ(HostPath("D:\\x"), "") << "no such drive";
    EXPECT_EQ(Narrow(Wide("Grüße €😀")), "Grüße €😀");
}

TEST_F(PlatformTest, RegistryKeysIgnoreCaseAndKeepTheirOrder) {
    control::SetRegistryDword(RegistryRoot::LocalMachine, "Software\\Orvex\\A", "Level", 3);
    control::SetRegistryText(RegistryRoot::LocalMachine, "software\\orvex\\b/c", "Name", "x");
    control::SetRegistryDword(RegistryRoot::LocalMachine, "SOFTWARE\\Orvex\\a", "LEVEL", 4);

    const auto parent = RegistryKey::Open(RegistryRoot::LocalMachine, "SOFTWARE\\orvex\\");
    ASSERT_TRUE(parent);
    EXPECT_EQ(parent->Subkeys(), (std::vector<std::string>{"A", "b/c"}));
    const auto key = RegistryKey::Open(RegistryRoot::LocalMachine, "Software\\Orvex\\A");
    ASSERT_TRUE(key);
    EXPECT_EQ(key->Values().size(), 1u);
    EXPECT_EQ(key->Dword("level"), 4u);
    EXPECT_FALSE(RegistryKey::Open(RegistryRoot::LocalMachine, "Software\\Orvex\\b/c")->Dword("Name"))
        << "a text";
    EXPECT_FALSE(RegistryKey::Open(RegistryRoot::CurrentUser, "Software"));

    control::DeleteRegistryKey(RegistryRoot::LocalMachine, "Software\\Orvex");
    EXPECT_FALSE(RegistryKey::Open(RegistryRoot::LocalMachine, "Software\\Orvex\\A"));
}

TEST_F(PlatformTest, ModulesAreFoundByNameAmongTheLoadedOnes) {
    EXPECT_TRUE(IsModuleLoaded("TEST_platform")) << "the program itself counts";
    EXPECT_FALSE(IsModuleLoaded("dwm.exe"));
    control::SetSimulatedModules({"C:\\Windows\\dwm.exe"});
    EXPECT_TRUE(IsModuleLoaded("DWM.exe"));
    EXPECT_FALSE(IsModuleLoaded("wm.exe"));
    EXPECT_TRUE(IsModuleLoadedWithAnyExtension("DWM"));
    EXPECT_TRUE(PathOfLoadedModule("LIBPLATFORM.so").ends_with("\\libplatform.so"));
    EXPECT_EQ(PathOfLoadedModule("nowhere.dll"), "");
    EXPECT_FALSE(Module::Load("nowhere.dll"));
    EXPECT_FALSE(Module::FindLoaded("nowhere.dll"));
}

TEST_F(PlatformTest, PagesAreZeroWhenCommittedAgain) {
    constexpr std::size_t Size = 16 * PageSize;
    auto* pages = static_cast<u8*>(ReserveMemory(Size));
    ASSERT_NE(pages, nullptr);
    ASSERT_TRUE(CommitMemory(pages + PageSize, PageSize));
    pages[PageSize] = 7;
    DecommitMemory(pages + PageSize, PageSize);
    ASSERT_TRUE(CommitMemory(pages + PageSize, PageSize));
    EXPECT_EQ(pages[PageSize], 0);
    ReleaseMemory(pages, Size);
}

}  // namespace
}  // namespace platform

#include <array>
#include <filesystem>

#include "core/control_panel.h"
#include "platform/control.h"
#include "sim/adapter.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/memory_layout_control.h"
#include "tests/command.h"
#include "tests/fixture.h"

namespace {

namespace control = platform::control;
using platform::RegistryRoot;
using testing::ElementsAre;

class AdapterTest : public sim::SimulatorTest {
  protected:
    // Leaves out one of the sibling modules.
    void Uninstall(std::string_view name) {
        const auto folder = machine.DriveC() / "modules";
        std::filesystem::remove_all(folder);
        std::filesystem::create_directory(folder);
        for (const auto& module : std::filesystem::directory_iterator(sim::Machine::ModuleFolder())) {
            if (module.path().filename() != name)
                std::filesystem::create_symlink(module.path(), folder / module.path().filename());
        }
        control::SetModuleFolders({folder});
    }

    // Tries to open an adapter, and expects that a refusal changes nothing.
    HRESULT Open(const sim::Driver& driver = sim::Driver()) {
        ddi::AdapterTable table{};
        ddi::OpenAdapterArguments arguments{runtime.NewHandle(), &frontEnd, &runtime.adapterCallbacks,
                                            &table};
        const HRESULT result = driver.OpenAdapter(&arguments);
        if (result == S_OK) {
            EXPECT_EQ(table.CloseAdapter(static_cast<BRIVO::HandleRecord*>(arguments.adapter)), S_OK);
        } else {
            EXPECT_EQ(arguments.adapter, &frontEnd);
            EXPECT_EQ(table.CloseAdapter, nullptr);
        }
        return result;
    }

    sim::FrontEnd frontEnd;
};

TEST_F(AdapterTest, OpensClosesAndOpensAgain) {
    for (const u32 count : {1, 0, 4}) {
        frontEnd.adapterCount = count;
        EXPECT_EQ(Open(), S_OK);
        EXPECT_EQ(frontEnd.adapterCount, 1u);
    }
}

TEST_F(AdapterTest, IsRefusedWithoutAFrontEndOfItsVersion) {
    for (const u32 version : {0, 20151, 20153}) {
        frontEnd.version = version;
        EXPECT_EQ(Open(), E_INVALIDARG);
    }
    EXPECT_EQ(sim::Driver().OpenAdapter(nullptr), E_INVALIDARG);
}

TEST_F(AdapterTest, IsRefusedWithoutTheModulesThatItNeeds) {
    for (const char* name : {"qrdskm64.dll", "zsb64.dll"}) {
        Uninstall(name);
        EXPECT_EQ(Open(), E_FAIL) << name;
    }
    Uninstall("qrd12dxva64.dll");
    EXPECT_EQ(Open(), S_OK) << "the video module is loaded later";
}

TEST_F(AdapterTest, LoadsItsModulesFromItsOwnFolderIfTheFrontEndSaysSo) {
    Uninstall("qrd12dxva64.dll");
    const auto beside = machine.DriveC() / "modules" / "driver.so";
    std::filesystem::copy(sim::Driver::File(), beside);
    control::SetModuleFolders({});
    EXPECT_EQ(Open(sim::Driver(beside)), E_FAIL);
    frontEnd.With(sim::Switch::ModulesInDriverFolder);
    EXPECT_EQ(Open(sim::Driver(beside)), S_OK);
}

TEST_F(AdapterTest, IsRefusedWhenTheCompilerModuleFails) {
    sim::Compiler().refusesToInitialize = true;
    EXPECT_EQ(Open(), E_FAIL);
    sim::Compiler().Reset();
}

TEST_F(AdapterTest, TheLayoutModuleIsAlwaysToldOfAGpuThatItKnows) {
    using Gpu = std::pair<u32, u32>;  // platform code and product family
    const std::pair<Gpu, Gpu> cases[] = {{{1270, 15}, {1270, 15}},
                                         {{1277, 15}, {1274, 15}},
                                         {{1270, 10240}, {1270, 3081}},
                                         {{0x7FFFFFFE, 0x7FFFFFFE}, {1274, 3081}}};
    for (const auto& [given, told] : cases) {
        frontEnd.With(sim::BlockWord::PlatformCode, given.first)
            .With(sim::BlockWord::ProductFamily, given.second);
        ASSERT_EQ(Open(), S_OK);
        const auto platform =
            base::Load<ddi::PlatformDescription>(sim::MemoryLayout().lastInitialization.platform);
        EXPECT_EQ(Gpu(u32{platform.platformCode}, u32{platform.productFamily}), told);
    }
}

TEST_F(AdapterTest, PrivateDeviceMemoryFollowsTheControlPanel) {
    constexpr char Key[] = "Software\\Orvex\\Display\\vrdxtun\\3D";
    constexpr std::size_t Handle = 24, AntiAliasing = 1904, Sharpening = 1648, Video = 5544;
    const auto privateSize = [&] {
        const sim::Adapter adapter(runtime, frontEnd);
        return adapter.Call(&ddi::AdapterTable::CalcPrivateDeviceSize, nullptr);
    };
    const auto set = [&](std::string name, std::vector<u32> words, std::size_t size) {
        std::vector<u8> data(size);
        std::memcpy(data.data(), words.data(), std::min(size, words.size() * sizeof(u32)));
        control::SetRegistryValue(RegistryRoot::LocalMachine, Key,
                                  {name, platform::RegistryType::Binary, data});
    };
    control::SetExecutablePath("C:\\Games\\game.exe");
    EXPECT_EQ(privateSize(), Handle + Video);
    frontEnd.Without(sim::Switch::Interface30);
    EXPECT_EQ(privateSize(), Handle);

    set("game.exe", {2, 0, 4, 1, 0, 0, 1, 3}, 32);
    EXPECT_EQ(privateSize(), Handle) << "not switched on for single applications";
    set("global", {1, 0, 7}, 12);
    EXPECT_EQ(privateSize(), Handle + AntiAliasing + Sharpening);
    const BRIVO::ControlPanelSettings settings = BRIVO::ReadControlPanel3DSettings();
    EXPECT_THAT(
        (std::array{settings.scaleSwitch, settings.forcedAnisotropy, settings.forcedSampleCount,
                    settings.antiAliasingLevel, settings.sharpeningLevel, settings.sharpeningStrength}),
        ElementsAre(7, 2, 4, 1, 1, 3));

    set("game.exe", {0, 0, 0, 1}, 16);
    EXPECT_EQ(privateSize(), Handle + AntiAliasing) << "a shorter value";
    set("game.exe", {0, 0, 0, 1}, 600);
    EXPECT_EQ(privateSize(), Handle) << "a value that is too long";
    set("global", {1}, 100);
    set("Contoso.Game", {0, 0, 0, 0, 0, 0, 1}, 32);
    control::SetApplicationUserModelId(u"Contoso.Game_abc123!App");
    EXPECT_EQ(privateSize(), Handle + Sharpening) << "a packaged application";
    set("global", {0, 0, 0, 1, 0, 0, 0, 0, 0, 1}, 40);
    EXPECT_EQ(privateSize(), Handle + AntiAliasing) << "chosen for all programs";
}

TEST(Driver, ExportsOneFunction) {
    const std::string exports = "nm --dynamic --defined-only --format=just-symbols ";
    EXPECT_EQ(sim::RunCommand(exports + sim::Quoted(sim::Driver::File())).output, "OpenAdapter_Vesk\n");
}

}  // namespace

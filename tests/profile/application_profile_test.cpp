#include "profile/application_profile.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/control.h"
#include "profile/parameter_store.h"
#include "sim/installed_profile.h"
#include "sim/profile_settings.h"

namespace BRIVO {
namespace {

namespace control = platform::control;
using platform::RegistryRoot;
using siblings::ProfileList;
using siblings::ProfileParamEntry;
using testing::ElementsAre;

constexpr const platform::SealKey& StoreKey = sim::InstalledProfile::StoreKey;
constexpr ShaderHash128 Shader1{1, 2}, Shader2{1, 3};

struct OpenedAdapter {
    explicit OpenedAdapter(const ddi::FrontEndAdapterBlock& frontEnd = {}) : block(frontEnd) {}
    ddi::FrontEndAdapterBlock block;
    ApplicationProfile profile{block};
};

class BuiltInRulesTest : public testing::Test {
  protected:
    static void Run(const std::string& program) {
        control::SetExecutablePath("C:\\Games\\" + program + ".exe");
    }

    sim::Machine machine;
    ddi::FrontEndAdapterBlock block = {};
};

TEST_F(BuiltInRulesTest, UnknownProgramsChangeNothing) {
    Run("something");
    const OpenedAdapter adapter;
    const ApplicationProfile& profile = adapter.profile;
    EXPECT_FALSE(profile.RootTableTracking || profile.PixelShaderTracking || profile.ContextCreationSwitch ||
                 profile.NullDescriptorInit || profile.DepthFormatSwitch || profile.ArrayLayoutSwitch ||
                 profile.ResourceLayoutSwitch || profile.ComputeShaderMatch ||
                 profile.Identity.D3D9On12Loaded);
    EXPECT_EQ(profile.ProfileFlags, 0u);
    EXPECT_THAT(profile.DepthFormats,
                ElementsAre(ddi::Format{55}, ddi::Format{45}, ddi::Format{40}, ddi::Format{20}));
}

TEST_F(BuiltInRulesTest, KnownProgramsTurnTheirSwitchesOn) {
    using P = ApplicationProfile;
    const struct {
        const char* program;
        std::vector<bool P::*> switches;
    } cases[] = {
        {"ROTTR",
         {&P::RootTableTracking, &P::PixelShaderTracking, &P::ContextCreationSwitch, &P::NullDescriptorInit}},
        {"starwarsbattlefrontii", {&P::PixelShaderTracking, &P::ComputeShaderMatch}},
        {"Sam4", {&P::ArrayLayoutSwitch}},
        {"chrome", {&P::DepthFormatSwitch, &P::ResourceLayoutSwitch}},
        {"bf2042", {}},
    };
    const std::vector<bool P::*> all = {
        &P::RootTableTracking, &P::PixelShaderTracking, &P::ContextCreationSwitch, &P::NullDescriptorInit,
        &P::DepthFormatSwitch, &P::ArrayLayoutSwitch,   &P::ResourceLayoutSwitch,  &P::ComputeShaderMatch};
    for (const auto& [program, switches] : cases) {
        Run(program);
        const OpenedAdapter adapter;
        for (std::size_t i = 0; i < all.size(); ++i) {
            EXPECT_EQ(adapter.profile.*all[i], std::ranges::count(switches, all[i]) != 0)
                << program << ", switch " << i;
        }
    }
}

TEST_F(BuiltInRulesTest, RulesDependOnTheAdapter) {
    constexpr ShaderHash128 Valhalla{0x4efc244843086622, 0x23bdbc966fda109a};
    Run("ACValhalla");
    EXPECT_EQ(OpenedAdapter(block).profile.ShaderSimdOverrides.Find(Valhalla), nullptr);
    EXPECT_TRUE(OpenedAdapter(block).profile.ExtraFormatSupport());
    block.platform.platformCode = 1270;
    EXPECT_THAT(OpenedAdapter(block).profile.ShaderSimdOverrides.Find(Valhalla), testing::Pointee(8));

    constexpr ShaderHash128 Cyberpunk{0xb93d3fca007244d0, 0xeff5fb2304d11276};
    Run("Cyberpunk2077");
    EXPECT_TRUE(OpenedAdapter(block).profile.ContextCreationSwitch);
    base::Store<u32>(&block, 624, 1 << 2);
    EXPECT_FALSE(OpenedAdapter(block).profile.ContextCreationSwitch);
    EXPECT_THAT(OpenedAdapter(block).profile.ShaderSimdOverrides.Find(Cyberpunk), testing::Pointee(32));
}

TEST_F(BuiltInRulesTest, DepthFormatsOfOneProgramReplaceTheList) {
    Run("ModernWarfare");
    const OpenedAdapter adapter;
    EXPECT_TRUE(adapter.profile.DepthFormatSwitch);
    EXPECT_THAT(adapter.profile.DepthFormats, ElementsAre(ddi::Format{53}, ddi::Format{19}));
}

TEST_F(BuiltInRulesTest, D3D9On12IsRecognizedByItsWholeName) {
    control::SetSimulatedModules({"C:\\Windows\\d3d9on12x.dll"});
    EXPECT_FALSE(OpenedAdapter().profile.Identity.D3D9On12Loaded);
    control::SetSimulatedModules({"C:\\Windows\\D3D9on12.dll"});
    EXPECT_TRUE(OpenedAdapter().profile.Identity.D3D9On12Loaded);
}

TEST(TrackedPixelShadersTest, EveryShaderCountsAsTrackedUntilOneMatches) {
    const u32 wanted[] = {0x50, 4, 7, 9}, sameLength[] = {0x50, 4, 7, 8}, other[] = {0x50, 3, 7};
    const PixelShaderKey keys[] = {{4, HashWords(wanted, 4)}};
    TrackedPixelShaders shaders;
    EXPECT_FALSE(shaders.Match(wanted)) << "nothing is tracked";
    shaders.Track(keys);
    EXPECT_FALSE(shaders.Match(sameLength) || shaders.Match(other));
    EXPECT_TRUE(shaders.Counts(false));
    EXPECT_TRUE(shaders.Match(wanted));
    EXPECT_TRUE(shaders.Counts(true));
    EXPECT_FALSE(shaders.Counts(false));
}

// A profile module that turns on the lowest profile flag, which shows whether the driver has accepted it.
class ProfileModuleTest : public testing::Test {
  protected:
    ProfileModuleTest() { installed.profile.profileFlags = {{0x1bf784c23fd6fcc1, 1}}; }

    static bool IsTrusted(const ddi::FrontEndAdapterBlock& block = {}) {
        return OpenedAdapter(block).profile.ProfileFlags == 1;
    }

    sim::Machine machine;
    sim::InstalledProfile installed{"Game"};
    sim::ModuleProfile& module = installed.profile;
};

TEST_F(ProfileModuleTest, IsAskedForTheProgramByItsName) {
    control::SetExecutablePath("C:\\Games\\GAME.exe");
    EXPECT_TRUE(IsTrusted()) << "the store ignores case";
    EXPECT_EQ(module.application, "GAME");
    control::SetExecutablePath("C:\\Games\\Game2.exe");
    EXPECT_FALSE(IsTrusted());
}

TEST_F(ProfileModuleTest, IsNotEvenLoadedWithoutTrust) {
    const std::string wintrust = "Software\\Microsoft\\Cryptography\\Wintrust\\Config";
    const auto padding = [&](std::string_view text) {
        control::SetRegistryText(RegistryRoot::LocalMachine, wintrust, "EnableCertPaddingCheck", text);
    };
    const auto sign = [](const std::string& signer) {
        control::SignFile(sim::InstalledProfile::ModulePath, signer);
    };
    const std::string signer = sim::InstalledProfile::Signer;
    const struct {
        const char* what;
        std::function<void()> change;
        bool isTrusted;
    } steps[] = {
        {"padding check off", [&] { padding("0"); }, false},
        {"padding check 00", [&] { padding("00"); }, true},
        {"a number, not a text",
         [&] {
             control::SetRegistryDword(RegistryRoot::LocalMachine, wintrust, "EnableCertPaddingCheck", 0);
         },
         true},
        {"another signer", [&] { sign("XX, Somebody"); }, false},
        {"the signer's name within another", [&] { sign("A " + signer); }, false},
        {"one more part of the subject", [&] { sign(signer + ", Unit"); }, true},
        {"the setting is removed", [&] { control::SetInstallationText("ProfileModuleSigner", ""); }, false},
        {"the alternate signer",
         [&] { control::SetInstallationText("ProfileModuleAlternateSigner", signer); }, true},
        {"a changed byte", [&] { std::ofstream(installed.moduleFile, std::ios::app) << 'x'; }, false},
        {"signed again", [&] { sign(signer); }, true},
        {"no file", [&] { std::filesystem::remove(installed.moduleFile); }, false},
    };
    for (const auto& [what, change, isTrusted] : steps) {
        change();
        module.availabilityRequests = 0;
        EXPECT_EQ(IsTrusted(), isTrusted) << what;
        EXPECT_EQ(module.availabilityRequests != 0, isTrusted) << what;
    }
}

TEST_F(ProfileModuleTest, AModuleWithoutTheEntriesIsRefused) {
    std::filesystem::copy_file(sim::Machine::ModuleFolder() + "/zsb64.dll", installed.moduleFile,
                               std::filesystem::copy_options::overwrite_existing);
    control::SignFile(sim::InstalledProfile::ModulePath, sim::InstalledProfile::Signer);
    EXPECT_FALSE(IsTrusted());
}

TEST_F(ProfileModuleTest, TheStoreDecidesWhetherItIsUsed) {
    const std::string path = sim::InstalledProfile::ModulePath;
    const auto isTrustedWith = [&](std::string_view status, const std::string& modulePath,
                                   const platform::SealKey& key = StoreKey) {
        control::DeleteRegistryKey(RegistryRoot::CurrentUser, "SOFTWARE\\ORVEX");
        sim::StoreModulePath(key, "Game", status, modulePath);
        return IsTrusted();
    };
    for (const char* status : {"1", "2", "3"}) EXPECT_TRUE(isTrustedWith(status, path)) << status;
    for (const char* status : {"", "0", "4", "01", "1 "}) EXPECT_FALSE(isTrustedWith(status, path)) << status;
    EXPECT_FALSE(isTrustedWith("1", ""));
    EXPECT_FALSE(isTrustedWith("1", "c" + path.substr(1)));
    EXPECT_FALSE(isTrustedWith("1", "Z:" + installed.moduleFile.string()));
    EXPECT_FALSE(isTrustedWith("1", path, {9})) << "sealed under another key";

    sim::StoreModulePath(StoreKey, "Game", "0", path);
    sim::StoreModulePath(StoreKey, "Game", "1", path);
    EXPECT_FALSE(IsTrusted()) << "only the first key of a program is used";
}

TEST_F(ProfileModuleTest, AParameterIsTheFirstTextWithItsName) {
    const auto sealed = [](std::string_view text) {
        return platform::EncodeBase64(platform::Seal(StoreKey, text));
    };
    const std::string key = "SOFTWARE\\ORVEX\\VRDX\\DAIL\\" + sealed("otherdx1264bit");
    const auto add = [&](std::string_view name, platform::RegistryType type, const std::string& data) {
        control::SetRegistryValue(RegistryRoot::CurrentUser, key,
                                  {sealed(name), type, {data.begin(), data.end()}});
    };
    using enum platform::RegistryType;
    add("ailDllStatus", Text, sealed("another case"));
    add("AilDllStatus", Binary, sealed("another type"));
    add("AilDllStatus", Text, "");
    add("AilDllStatus", Text, sealed("first"));
    add("AilDllStatus", Text, sealed("second"));
    const DailParameters parameters("Other", false);
    EXPECT_EQ(parameters.ReadDailParameter("AilDllStatus"), "first");
    EXPECT_EQ(parameters.ReadDailParameter("AilDllFullPath"), "");

    const std::string longName(200, 'x');
    sim::StoreModulePath(StoreKey, longName, "1", "path");
    EXPECT_EQ(DailParameters(longName, false).ReadDailParameter("AilDllStatus"), "") << "too long a key path";
}

TEST_F(ProfileModuleTest, DiscreteAdaptersHaveAStoreOfTheirOwn) {
    ddi::FrontEndAdapterBlock discrete = {};
    base::Store<u32>(&discrete, 624, 1 << 6);
    EXPECT_FALSE(IsTrusted(discrete));
    sim::StoreModulePath(StoreKey, "Game", "1", sim::InstalledProfile::ModulePath, true);
    EXPECT_TRUE(IsTrusted(discrete));
}

TEST_F(ProfileModuleTest, AgreesOnTheModeThatHasLists) {
    const struct {
        const char* what;
        std::function<i32(u32& mode)> availability;
        bool isTrusted;
        int requests;
    } cases[] = {
        {"first mode 2, then 1", module.availability, true, 2},
        {"agrees to mode 2", [](u32&) { return 0; }, false, 1},
        {"asks for mode 3", [](u32& mode) { return mode = 3, siblings::RetryInOtherMode; }, false, 1},
        {"has no profile", [](u32&) { return -1; }, false, 1},
        {"throws", [](u32&) -> i32 { throw 1; }, false, 1},
        {"never agrees", [](u32& mode) { return mode ^= 3, siblings::RetryInOtherMode; }, false, 5},
    };
    for (const auto& [what, availability, isTrusted, requests] : cases) {
        module.availability = availability;
        module.availabilityRequests = 0;
        EXPECT_EQ(IsTrusted(), isTrusted) << what;
        EXPECT_EQ(module.availabilityRequests, requests) << what;
    }
}

TEST_F(ProfileModuleTest, AListThatFailsIsIgnoredAndTheOthersAreUsed) {
    module.settings.assign(5, {sim::ProfileSettingNames()[1], 1});
    constexpr i32 Throws = 100;
    // The module reports an error, reports too many entries, never ends the list, or throws.
    for (const i32 faultyStatus : {-1, 4, 3, Throws}) {
        module.listStatus = [=](ProfileList list, i32 count) {
            const bool isFaulty = list == ProfileList::Settings && count < 3;
            if (isFaulty && faultyStatus == Throws) throw std::runtime_error("a fault of the module");
            return isFaulty ? faultyStatus : count;
        };
        const OpenedAdapter adapter;
        EXPECT_EQ(base::Load<u32>(&adapter.block, 792), 0u) << faultyStatus;
        EXPECT_EQ(adapter.profile.ProfileFlags, 1u) << faultyStatus;
    }
}

TEST_F(ProfileModuleTest, SettingsSwitchSingleBits) {
    using Module = sim::ModuleProfile;
    const auto Setting = [](u32 setting) { return sim::ProfileSettingNames()[setting]; };
    constexpr u64 ExtendedAndSetting = 0x9e02c4d3982d243b, ExtendedAndFlag = 0xbc87a50445636e2b;
    constexpr u64 OnlyExtended = 0x5c4a2c29579cd969, LastExtended = 0xa3644de4aad94b03;
    constexpr u64 OnlyFlag = 0x1bf784c23fd6fcc1;
    constexpr std::size_t Flags = 0;
    const struct {
        const char* what;
        std::vector<ProfileParamEntry> Module::* list;
        std::vector<ProfileParamEntry> entries;
        std::size_t word;
        u32 before, after;
    } cases[] = {
        {"set", &Module::settings, {{Setting(1311), 1}}, 952, 0, 1u << 31},
        {"any odd value sets", &Module::settings, {{Setting(1311), ~0u}}, 952, 0, 1u << 31},
        {"any even value clears", &Module::settings, {{Setting(1311), 2}}, 952, ~0u, ~0u >> 1},
        {"not changeable", &Module::settings, {{Setting(0), 0}, {Setting(3), 0}}, 792, ~0u, ~0u},
        {"last", &Module::settings, {{Setting(2432), 1}, {Setting(2433), 1}}, 1096, 0, 1},
        {"name of another list", &Module::settings, {{OnlyExtended, 1}}, 1100, 0, 0},
        {"shared name, first list", &Module::settings, {{ExtendedAndSetting, 1}}, 952, 0, 1u << 31},
        {"shared name, second list", &Module::extendedSettings, {{ExtendedAndSetting, 1}}, 1100, 0, 1 << 25},
        {"first extended", &Module::extendedSettings, {{OnlyExtended, 1}}, 1100, 0, 1},
        {"last extended", &Module::extendedSettings, {{LastExtended, 1}}, 1108, 0, 8},
        {"extended, not the flag", &Module::extendedSettings, {{ExtendedAndFlag, 1}}, 1100, 0, 8},
        {"flag, not the extended", &Module::profileFlags, {{ExtendedAndFlag, 1}}, Flags, 0, 2},
        {"first entry decides", &Module::profileFlags, {{OnlyFlag, 1}, {OnlyFlag, 0}}, Flags, 0, 1},
        {"first entry decides", &Module::profileFlags, {{OnlyFlag, 0}, {OnlyFlag, 1}}, Flags, 0, 0},
    };
    for (const auto& [what, list, entries, word, before, after] : cases) {
        module.profileFlags.clear();
        const auto saved = std::exchange(module.*list, entries);
        ddi::FrontEndAdapterBlock expected = {};
        if (word != Flags) base::Store<u32>(&expected, word, before);
        const OpenedAdapter adapter(expected);
        if (word != Flags) base::Store<u32>(&expected, word, after);
        EXPECT_EQ(std::memcmp(&adapter.block, &expected, sizeof expected), 0) << what;
        EXPECT_EQ(adapter.profile.ProfileFlags, word == Flags ? after : 0) << what;
        module.*list = saved;
    }
}

TEST_F(ProfileModuleTest, AWholeListOfSettingsReachesEveryBitThatProfilesMayChange) {
    for (const u64 name : sim::ProfileSettingNames()) module.settings.push_back({name, 1});
    const OpenedAdapter adapter;
    int changed = 0;
    for (std::size_t word = 792; word <= 1096; word += 4)
        changed += std::popcount(base::Load<u32>(&adapter.block, word));
    EXPECT_EQ(changed, 1915);
    EXPECT_EQ(base::Load<u32>(&adapter.block, 876), 1u);
}

TEST_F(ProfileModuleTest, FlagsOfTheModuleOverrideBuiltInRules) {
    sim::StoreModulePath(StoreKey, "HaloInfinite", "1", sim::InstalledProfile::ModulePath);
    control::SetExecutablePath("C:\\Games\\HaloInfinite.exe");
    EXPECT_TRUE(OpenedAdapter().profile.ExtraFormatSupport());
    module.profileFlags = {{0xbfcd6ac738c5a10b, 0}};
    EXPECT_FALSE(OpenedAdapter().profile.ExtraFormatSupport());
}

TEST_F(ProfileModuleTest, SingleShadersAreForcedToAWidthOrReplaced) {
    const u32 code = 0;
    const u64 address = reinterpret_cast<u64>(&code);
    // The driver has its own SIMD width for this shader of the program below.
    constexpr ShaderHash128 BuiltIn{0x22bf577afe7823ef, 0x67a4024ed0f6cb44};
    sim::StoreModulePath(StoreKey, "DIRT5", "1", sim::InstalledProfile::ModulePath);
    control::SetExecutablePath("C:\\Games\\DIRT5.exe");
    module.simdWidths = {{Shader1, 0x1'00000008}, {Shader1, 16}, {BuiltIn, 16}};
    module.replacements = {{Shader1, 4}, {Shader2, address}, {Shader1, address}, {Shader2, 0}};

    const OpenedAdapter adapter;
    const ApplicationProfile& profile = adapter.profile;
    EXPECT_THAT(profile.ShaderSimdOverrides.Find(Shader1), testing::Pointee(8)) << "the first width wins";
    EXPECT_THAT(profile.ShaderSimdOverrides.Find(BuiltIn), testing::Pointee(32));
    EXPECT_EQ(profile.ShaderSimdOverrides.Find(Shader2), nullptr);
    EXPECT_THAT(profile.ShaderReplacements.Find(Shader1), testing::Pointee(&code)) << "the last code wins";
    EXPECT_EQ(profile.ShaderReplacements.Find(Shader2), nullptr);
}

}  // namespace
}  // namespace BRIVO

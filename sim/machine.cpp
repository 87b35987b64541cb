#include "sim/machine.h"

#include <cstdlib>
#include <system_error>

#include "platform/control.h"

namespace sim {

namespace {

std::filesystem::path MakeTemporaryFolder() {
    std::string pattern = std::filesystem::temp_directory_path() / "machine-XXXXXX";
    if (mkdtemp(pattern.data()) == nullptr) {
        throw std::system_error(errno, std::generic_category(), "no temporary folder");
    }
    return pattern;
}

}  // namespace

Machine::Machine() : driveC_(MakeTemporaryFolder()) {
    platform::control::Reset();
    platform::control::SetDriveFolder('C', driveC_.string());
    platform::control::SetModuleFolders({ModuleFolder()});
}

Machine::~Machine() {
    platform::control::Reset();
    std::error_code ignored;
    std::filesystem::remove_all(driveC_, ignored);
}

std::string Machine::ModuleFolder() {
    return MODULE_FOLDER;
}

void Machine::UninstallModule(std::string_view name) const {
    const std::filesystem::path folder = driveC_ / "modules";
    if (!exists(folder)) {
        create_directory(folder);
        for (const std::filesystem::path& module : std::filesystem::directory_iterator(ModuleFolder()))
            create_symlink(module, folder / module.filename());
    }
    remove(folder / name);
    platform::control::SetModuleFolders({folder.string()});
}

namespace {

using ProgramSettings = std::array<u32, 8>;

void SetInControlPanel(const ProgramSettings& settings) {
    const auto set = [](const char* name, const ProgramSettings& words) {
        const auto bytes = std::bit_cast<std::array<u8, sizeof words>>(words);
        platform::control::SetRegistryValue(
            platform::RegistryRoot::LocalMachine, "Software\\Orvex\\Display\\vrdxtun\\3D",
            {name, platform::RegistryType::Binary, {bytes.begin(), bytes.end()}});
    };
    platform::control::SetExecutablePath("C:\\game.exe");
    set("global", {1, 0, 0, 1});  // lets programs have their own settings; the other words are the defaults
    set("game.exe", settings);
}

}  // namespace

void ForceSampleCount(u32 count) {
    SetInControlPanel({0, 0, count});
}

void ChoosePasses(ChosenPasses passes) {
    constexpr u32 BesideMultisampling = 2, SharpeningPercent = 50;
    SetInControlPanel(
        {0, 0, 0, passes.antiAliases ? BesideMultisampling : 0, 0, 0, passes.sharpens, SharpeningPercent});
}

}  // namespace sim

#ifdef __SANITIZE_ADDRESS__
// The leak checker fails on the thread-local data of modules that were loaded and unloaded many times.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
#endif

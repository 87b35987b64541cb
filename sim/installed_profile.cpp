#include "sim/installed_profile.h"

#include "base/bytes.h"
#include "base/text.h"
#include "platform/control.h"
#include "platform/path.h"

namespace sim {

namespace control = platform::control;
using platform::RegistryRoot;

InstalledProfile::InstalledProfile(std::string_view program) : moduleFile(platform::HostPath(ModulePath)) {
    std::filesystem::create_directories(moduleFile.parent_path());
    std::filesystem::copy_file(std::filesystem::path(Machine::ModuleFolder()) / moduleFile.filename(),
                               moduleFile);
    control::SignFile(ModulePath, Signer);

    control::SetExecutablePath("C:\\Games\\" + std::string(program) + ".exe");
    control::SetInstallationText("ProfileModuleSigner", Signer);
    control::SetInstallationSecret("DailStoreKey", StoreKey);
    StoreModulePath(StoreKey, program, "1", ModulePath);

    std::vector<u8> address(sizeof(ModuleProfile*));
    base::Store<const ModuleProfile*>(address.data(), 0, &profile);
    control::SetRegistryValue(RegistryRoot::LocalMachine, ModuleProfileKey,
                              {"Address", platform::RegistryType::Qword, address});
}

void StoreModulePath(const platform::SealKey& key, std::string_view program, std::string_view status,
                     std::string_view path, bool discrete) {
    const auto sealed = [&](std::string_view text) {
        return platform::EncodeBase64(platform::Seal(key, text));
    };
    const std::string store = discrete ? "SOFTWARE\\ORVEX\\ZRDX\\DAIL\\" : "SOFTWARE\\ORVEX\\VRDX\\DAIL\\";
    const std::string application = store + sealed(base::Lower(program) + "dx1264bit");
    control::SetRegistryText(RegistryRoot::CurrentUser, application, sealed("AilDllStatus"), sealed(status));
    control::SetRegistryText(RegistryRoot::CurrentUser, application, sealed("AilDllFullPath"), sealed(path));
}

}  // namespace sim

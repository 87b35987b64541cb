#include "platform/settings.h"

#include "platform/machine.h"

namespace platform {

std::string InstallationText(std::string_view name) {
    return WithMachine([&](const Machine& m) {
        const auto setting = m.installationTexts.find(name);
        return setting != m.installationTexts.end() ? setting->second : std::string();
    });
}

std::string OpenSealedText(std::string_view secretName, std::span<const u8> sealed) {
    return WithMachine([&](const Machine& m) {  // the key is used in place: there is no copy to wipe
        const auto secret = m.installationSecrets.find(secretName);
        return secret != m.installationSecrets.end() ? Unseal(secret->second, sealed).value_or("") : "";
    });
}

}  // namespace platform

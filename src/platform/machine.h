#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "platform/crypto.h"
#include "platform/process.h"
#include "platform/registry.h"

namespace platform {

// The machine's state that does not come from the host. All of it can be set through control.h.
struct Machine {
    struct Key {
        std::vector<std::string> subkeys;
        std::vector<RegistryValue> values;
    };

    std::map<char, std::string> driveFolders{{'Z', "/"}};
    std::vector<std::string> moduleFolders;
    std::vector<std::string> simulatedModules;
    std::map<std::string, Key> registry;  // by root and path, in lower case
    std::optional<std::string> executablePath;
    std::optional<std::string> commandLine;
    bool commandLineIsSet = false;
    std::optional<std::u16string> applicationUserModelId;
    Account account = Account::Ordinary;
    std::optional<std::vector<u8>> versionTranslation;
    std::map<std::string, std::u16string, std::less<>> versionTexts;  // by path
    std::map<std::string, std::string, std::less<>> installationTexts;
    std::map<std::string, SealKey, std::less<>> installationSecrets;
    std::map<Digest, std::string> signatures;  // the signer of each signed content
    std::optional<std::string> localAppDataFolder;
};

using base::Lower;

extern std::mutex machineMutex;
extern Machine machine;

// Runs `work` on the machine under its lock.
template <class Work>
decltype(auto) WithMachine(Work&& work) {
    std::lock_guard lock(machineMutex);
    return work(machine);
}

std::string RegistryPath(RegistryRoot root, std::string_view path);
const std::string& HostExecutablePath();

}  // namespace platform

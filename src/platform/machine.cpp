#include "platform/machine.h"

#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/control.h"

namespace platform {

std::mutex machineMutex;
Machine machine;

// Read only once: every search for a module needs this path, and it never changes.
const std::string& HostExecutablePath() {
    static const std::string executable = [] {
        std::array<char, 4096> path;
        const ssize_t length = readlink("/proc/self/exe", path.data(), path.size());
        return length > 0 ? std::string(path.data(), static_cast<std::size_t>(length)) : std::string();
    }();
    return executable;
}

std::string RegistryPath(RegistryRoot root, std::string_view path) {
    while (!path.empty() && path.back() == '\\') path.remove_suffix(1);
    return (root == RegistryRoot::LocalMachine ? "machine\\" : "user\\") + Lower(path);
}

namespace {

// Returns the key at `path`. Creates it and its parents if they are missing.
Machine::Key& MakeKey(Machine& on, RegistryRoot root, std::string_view path) {
    while (!path.empty() && path.back() == '\\') path.remove_suffix(1);
    const auto [key, isNew] = on.registry.try_emplace(RegistryPath(root, path));
    if (isNew && !path.empty()) {
        const std::size_t separator = path.find_last_of('\\');
        const std::string_view parent = separator == path.npos ? "" : path.substr(0, separator);
        MakeKey(on, root, parent).subkeys.emplace_back(path.substr(separator + 1));
    }
    return key->second;
}

template <class T>
std::vector<u8> BytesOf(const T* data, std::size_t size) {
    const u8* bytes = reinterpret_cast<const u8*>(data);
    return {bytes, bytes + size};
}

}  // namespace

namespace control {

void Reset() {
    WithMachine([](Machine& m) { m = Machine(); });
}

void SetDriveFolder(char letter, std::string_view hostFolder) {
    while (hostFolder.size() > 1 && hostFolder.back() == '/') hostFolder.remove_suffix(1);
    WithMachine([&](Machine& m) { m.driveFolders[letter] = hostFolder; });
}

void SetModuleFolders(std::vector<std::string> hostFolders) {
    WithMachine([&](Machine& m) { m.moduleFolders = std::move(hostFolders); });
}

void SetSimulatedModules(std::vector<std::string> paths) {
    WithMachine([&](Machine& m) { m.simulatedModules = std::move(paths); });
}

void SetExecutablePath(std::string_view path) {
    WithMachine([&](Machine& m) { m.executablePath = path; });
}

void SetCommandLine(std::optional<std::string> line) {
    WithMachine([&](Machine& m) {
        m.commandLine = std::move(line);
        m.commandLineIsSet = true;
    });
}

void SetApplicationUserModelId(std::optional<std::u16string> id) {
    WithMachine([&](Machine& m) { m.applicationUserModelId = std::move(id); });
}

void SetAccount(Account account) {
    WithMachine([&](Machine& m) { m.account = account; });
}

void SetVersionTranslation(std::optional<std::vector<u8>> bytes) {
    WithMachine([&](Machine& m) { m.versionTranslation = std::move(bytes); });
}

void SetVersionText(std::string_view path, std::u16string_view text) {
    WithMachine([&](Machine& m) { m.versionTexts.insert_or_assign(std::string(path), text); });
}

void SetInstallationText(std::string_view name, std::string_view text) {
    WithMachine([&](Machine& m) { m.installationTexts.insert_or_assign(std::string(name), text); });
}

void SetInstallationSecret(std::string_view name, const SealKey& secret) {
    WithMachine([&](Machine& m) { m.installationSecrets.insert_or_assign(std::string(name), secret); });
}

void SetLocalAppDataFolder(std::optional<std::string> path) {
    WithMachine([&](Machine& m) { m.localAppDataFolder = std::move(path); });
}

void SetRegistryValue(RegistryRoot root, std::string_view path, RegistryValue value) {
    WithMachine([&](Machine& m) {
        std::vector<RegistryValue>& values = MakeKey(m, root, path).values;
        const auto same = std::find_if(values.begin(), values.end(), [&](const RegistryValue& other) {
            return base::SameInAnyCase(other.name, value.name);
        });
        if (same != values.end()) {
            *same = std::move(value);
        } else {
            values.push_back(std::move(value));
        }
    });
}

void SetRegistryDword(RegistryRoot root, std::string_view path, std::string_view name, u32 value) {
    SetRegistryValue(root, path, {std::string(name), RegistryType::Dword, BytesOf(&value, sizeof value)});
}

void SetRegistryText(RegistryRoot root, std::string_view path, std::string_view name, std::string_view text) {
    const std::string terminated(text);
    SetRegistryValue(
        root, path,
        {std::string(name), RegistryType::Text, BytesOf(terminated.c_str(), terminated.size() + 1)});
}

void DeleteRegistryKey(RegistryRoot root, std::string_view path) {
    WithMachine([&](Machine& m) {
        const std::string key = RegistryPath(root, path);
        std::erase_if(m.registry, [&](const auto& entry) {
            return entry.first == key || entry.first.starts_with(key + "\\");
        });
        const std::size_t separator = key.find_last_of('\\');
        if (const auto parent = m.registry.find(key.substr(0, separator)); parent != m.registry.end()) {
            std::erase_if(parent->second.subkeys,
                          [&](const std::string& name) { return Lower(name) == key.substr(separator + 1); });
        }
    });
}

}  // namespace control
}  // namespace platform

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto.h"
#include "platform/process.h"
#include "platform/registry.h"

// Changes the machine as an administrator or an installer would, and the identity of the running program. The
// driver itself never calls these.

namespace platform::control {

// Restores the machine as it was when the process began.
PLATFORM_API void Reset();

PLATFORM_API void SetDriveFolder(char letter, std::string_view hostFolder);
// The folders, as host paths, in which a bare module name is looked up after the program's own folder.
PLATFORM_API void SetModuleFolders(std::vector<std::string> hostFolders);
// Names or paths of modules that IsModuleLoaded and LoadedModulePaths report besides the real ones.
PLATFORM_API void SetSimulatedModules(std::vector<std::string> paths);

// The bytes that were reserved with ReserveMemory and not released.
PLATFORM_API u64 ReservedMemory();

PLATFORM_API void SetExecutablePath(std::string_view path);
PLATFORM_API void SetCommandLine(std::optional<std::string> line);
PLATFORM_API void SetApplicationUserModelId(std::optional<std::u16string> id);
PLATFORM_API void SetAccount(Account account);
PLATFORM_API void SetVersionTranslation(std::optional<std::vector<u8>> bytes);
PLATFORM_API void SetVersionText(std::string_view path, std::u16string_view text);
PLATFORM_API void SetLocalAppDataFolder(std::optional<std::string> path);

PLATFORM_API void SetRegistryValue(RegistryRoot root, std::string_view path, RegistryValue value);
PLATFORM_API void SetRegistryDword(RegistryRoot root, std::string_view path, std::string_view name,
                                   u32 value);
PLATFORM_API void SetRegistryText(RegistryRoot root, std::string_view path, std::string_view name,
                                  std::string_view text);
PLATFORM_API void DeleteRegistryKey(RegistryRoot root, std::string_view path);

PLATFORM_API void SetInstallationText(std::string_view name, std::string_view text);
PLATFORM_API void SetInstallationSecret(std::string_view name, const SealKey& secret);
// Enters the file, as it is now, in the catalogue of signatures.
PLATFORM_API void SignFile(std::string_view path, std::string_view signer);

}  // namespace platform::control

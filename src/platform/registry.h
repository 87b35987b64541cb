#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "platform/export.h"

namespace platform {

enum class RegistryRoot { LocalMachine, CurrentUser };

enum class RegistryType : u32 { Text = 1, Binary = 3, Dword = 4, Qword = 11 };

struct RegistryValue {
    std::string name;
    RegistryType type = RegistryType::Binary;
    std::vector<u8> data;  // a text includes its terminating zero
};

// A snapshot of a registry key, taken when it is opened. Names are case-insensitive. Subkeys and values keep
// their order of creation. A backslash separates keys and may end a path; a slash is an ordinary character.
class PLATFORM_API RegistryKey {
  public:
    static std::optional<RegistryKey> Open(RegistryRoot root, std::string_view path);

    const std::vector<std::string>& Subkeys() const { return subkeys_; }
    const std::vector<RegistryValue>& Values() const { return values_; }
    const RegistryValue* Find(std::string_view name) const;
    std::optional<u32> Dword(std::string_view name) const;

  private:
    std::vector<std::string> subkeys_;
    std::vector<RegistryValue> values_;
};

}  // namespace platform

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "platform/export.h"

// The version resource of the running program, which many programs lack.

namespace platform {

// The bytes of "\VarFileInfo\Translation": language and code page of the texts, 2 bytes each.
PLATFORM_API std::optional<std::vector<u8>> VersionTranslation();
// Returns the text at a path of the version resource, such as "\StringFileInfo\040904B0\ProductName".
PLATFORM_API std::optional<std::u16string> VersionText(std::string_view path);

}  // namespace platform

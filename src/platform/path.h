#pragma once

#include <string>
#include <string_view>

#include "base/types.h"
#include "platform/export.h"

// The driver uses paths in the system's form: "C:\folder\name", UTF-8 in narrow text. Only this file knows
// where they lie on the host: each drive letter is a folder, and Z: is the host's root.

namespace platform {

PLATFORM_API std::string HostPath(std::string_view path);
PLATFORM_API std::string SystemPath(std::string_view hostPath);

// The name is what follows the last separator, of either kind. The stem is the name without its extension.
PLATFORM_API std::string_view FileName(std::string_view path);
PLATFORM_API std::string_view FileStem(std::string_view path);

PLATFORM_API std::string Narrow(std::u16string_view text);
PLATFORM_API std::u16string Wide(std::string_view text);

// Time of the last change in seconds since 1970; 0 if there is no such file.
PLATFORM_API i64 ModificationTime(std::string_view path);

}  // namespace platform

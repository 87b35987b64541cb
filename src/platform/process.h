#pragma once

#include <optional>
#include <string>

#include "base/types.h"
#include "platform/export.h"

namespace platform {

PLATFORM_API u32 ProcessId();
// Full path of the running program, "C:\folder\name.exe".
PLATFORM_API std::string ExecutablePath();
// The program's name without folder and extension, in the case on disk.
PLATFORM_API std::string ProgramName();
// The whole command line with its quotes.
PLATFORM_API std::optional<std::string> CommandLine();
// The identity of a packaged application; none for an ordinary program.
PLATFORM_API std::optional<std::u16string> ApplicationUserModelId();
PLATFORM_API u16 UserLanguageId();

enum class Account { Ordinary, LocalSystem, Unknown };
PLATFORM_API Account ProcessAccount();

}  // namespace platform

#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/types.h"
#include "platform/export.h"

// Settings of the installation. They are for the whole machine, only an administrator can change them, and
// they have no defaults.

namespace platform {

PLATFORM_API std::string InstallationText(std::string_view name);  // empty when not set

// Opens text that was sealed with one of the installation's secrets; empty if that secret is not set or does
// not open it. The secret itself never leaves this layer.
PLATFORM_API std::string OpenSealedText(std::string_view secretName, std::span<const u8> sealed);

}  // namespace platform

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "shadercache/config.h"
#include "shadercache/device_identifier.h"

namespace ShaderCache {

// The folder of the current user's cache files. Nothing if the user has no folder for local data.
std::optional<std::string> GetShaderCacheRootPath();

// The name of the cache file: a hash of the arguments, so that each combination has a file of its own.
std::string BuildShaderCacheFileTag(std::string_view applicationName, ApiClient client,
                                    const DeviceIdentifier& device);

}  // namespace ShaderCache

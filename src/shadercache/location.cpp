#include "shadercache/location.h"

#include <algorithm>
#include <sstream>
#include <vector>

#include "platform/file.h"
#include "platform/path.h"
#include "shadercache/key.h"

namespace ShaderCache {

namespace {

constexpr std::size_t LongestPath = 259;  // in UTF-16 code units

const char* NameOf(ApiClient client) {
    switch (client) {
        case ApiClient::D3D11Profiler:
            return "D3D11_PROFILER";
        case ApiClient::D3D11:
            return "D3D11";
        case ApiClient::Vulkan:
            return "VULKAN";
        case ApiClient::D3D12:
            return "D3D12";
        case ApiClient::OpenGL:
            return "OPENGL";
    }
    return "";
}

// Returns `path` with "." and ".." resolved. A ".." at the root of the drive is dropped.
std::string Canonical(const std::string& path) {
    std::vector<std::string> parts;
    std::istringstream text(path);
    for (std::string part; std::getline(text, part, '\\');) {
        if (part == "..") {
            if (parts.size() > 1) parts.pop_back();
        } else if (part != "." && (parts.empty() || !part.empty())) {
            parts.push_back(part);
        }
    }
    std::string canonical;
    for (const std::string& part : parts) canonical += (&part == &parts.front() ? "" : "\\") + part;
    return canonical;
}

std::string HashWideString(std::string_view text) {
    return Hash256::Compute(platform::Wide(text)).ToString();
}

}  // namespace

std::optional<std::string> GetShaderCacheRootPath() {
    const std::optional<std::string> local = platform::LocalAppDataFolder();
    if (!local || !platform::IsFolder(*local)) return std::nullopt;
    const std::string low = *local + "\\..\\LocalLow";
    if (platform::Wide(low).size() > LongestPath) return std::nullopt;
    return Canonical(low) + "\\Orvex\\ShaderCache";
}

std::string BuildShaderCacheFileTag(std::string_view applicationName, ApiClient client,
                                    const DeviceIdentifier& device) {
    return HashWideString(device.ToString() + "_AppName=" + std::string(applicationName) +
                          "_ApiClient=" + NameOf(client));
}

}  // namespace ShaderCache

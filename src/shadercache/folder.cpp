#include "shadercache/folder.h"

#include <algorithm>
#include <sstream>
#include <vector>

#include "platform/file.h"
#include "platform/path.h"

namespace ShaderCache {

bool CreateDirectoryTree(const std::string& path) {
    std::string prefix;
    std::istringstream parts(path);
    for (std::string part; std::getline(parts, part, '\\'); prefix += '\\') {
        prefix += part;
        const bool exists = platform::IsFolder(prefix) || platform::CreateFolder(prefix) ||
                            platform::IsFolder(prefix);  // another process was faster
        if (!exists) return false;
    }
    return true;
}

bool RemoveStaleCacheFiles(const std::string& folder, const std::string& ownName) {
    constexpr u64 Budget = 0x30000000;  // 768 MiB; the cache's own file may take another 256 MiB

    std::vector<platform::FolderItem> files = platform::ListFolder(folder);
    std::erase_if(files, [&](const platform::FolderItem& item) {
        return item.isFolder || item.name.starts_with('.') || item.name == ownName;
    });
    u64 total = 0;
    for (const auto& file : files) total += file.size;

    std::ranges::sort(files, [](const auto& a, const auto& b) {
        if (a.lastAccessTime != b.lastAccessTime) return a.lastAccessTime < b.lastAccessTime;
        return platform::Wide(a.name) > platform::Wide(b.name);
    });
    for (const auto& file : files) {
        if (total <= Budget) break;
        if (platform::DeleteFile(folder + '\\' + file.name)) total -= file.size;
    }
    return total <= Budget;
}

}  // namespace ShaderCache

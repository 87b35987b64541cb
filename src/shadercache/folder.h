#pragma once

#include <string>

namespace ShaderCache {

// Makes every missing folder of `path`, for the current user alone.
bool CreateDirectoryTree(const std::string& path);

// Deletes the files that were not used for longest until the folder keeps its budget. The file `ownName`
// neither counts nor goes. False when the folder stays above its budget.
bool RemoveStaleCacheFiles(const std::string& folder, const std::string& ownName);

}  // namespace ShaderCache

#pragma once

#include <string>

namespace ShaderCache {

// Creates every missing folder of `path`, with access for the current user only.
bool CreateDirectoryTree(const std::string& path);

// Deletes the least recently used files until the folder is within its budget. The file `ownName` is neither
// counted nor deleted. Returns false if the folder stays above its budget.
bool RemoveStaleCacheFiles(const std::string& folder, const std::string& ownName);

}  // namespace ShaderCache

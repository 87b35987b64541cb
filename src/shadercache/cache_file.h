#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "platform/file.h"
#include "shadercache/file_lock.h"

namespace ShaderCache {

using CacheFileOpenMode = platform::FileAccess;

// An open cache file. Throws a CacheFileException if an operation fails.
class CacheFile {
  public:
    explicit CacheFile(std::string_view path, CacheFileOpenMode mode = CacheFileOpenMode::ReadWrite);

    Utils::FileLock& GetFileLock() { return lock_; }

    // The file's size and the time of its last write, which show changes by any process. Nothing if the
    // system cannot tell.
    std::optional<platform::File::Status> GetStatus() const { return file_.GetStatus(); }
    u64 GetSize() const;
    u64 Read(u64 offset, std::span<u8> data) const;  // returns how much was read: less at the end of the file
    // If a write that would make the file longer fails, cuts the file at `offset` and throws a
    // CacheFileFullException.
    void Write(u64 offset, std::span<const u8> data);
    void SetEndOfFile(u64 size);

  private:
    platform::File file_;
    Utils::FileLock lock_;
};

}  // namespace ShaderCache

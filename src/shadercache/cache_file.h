#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "platform/file.h"
#include "shadercache/file_lock.h"

namespace ShaderCache {

using CacheFileOpenMode = platform::FileAccess;

// An open cache file. Every read and write names its offset. What fails raises a CacheFileException.
class CacheFile {
  public:
    explicit CacheFile(std::string_view path, CacheFileOpenMode mode = CacheFileOpenMode::ReadWrite);

    Utils::FileLock& GetFileLock() { return lock_; }

    // Size and time of the last write, by which a change is noticed, whoever makes it. None when the
    // system does not tell.
    std::optional<platform::File::Status> GetStatus() const { return file_.GetStatus(); }
    u64 GetSize() const;
    u64 Read(u64 offset, std::span<u8> data) const;  // how much was read: less at the end of the file
    // What would have made the file longer, but does not fit on the disk, is taken back: a
    // CacheFileFullException then says that the file is as it was.
    void Write(u64 offset, std::span<const u8> data);
    void SetEndOfFile(u64 size);

  private:
    platform::File file_;
    Utils::FileLock lock_;
};

}  // namespace ShaderCache

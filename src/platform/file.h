#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/types.h"
#include "platform/export.h"

// Files and folders. Paths look like "C:\folder\name"; times count steps of 100 ns since 1601.

namespace platform {

enum class LockMode { Shared, Exclusive };
enum class FileAccess { ReadWrite, ReadOnly };

// An open file, created if it was missing. It can be opened several times, but not deleted while it is open.
// Reads and writes take an offset, so threads share no position.
class PLATFORM_API File {
  public:
    static constexpr u32 SharingViolation = 32;

    explicit File(std::string_view path, FileAccess access = FileAccess::ReadWrite);
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File();

    bool IsOpen() const { return descriptor_ >= 0; }
    u32 OpeningError() const { return openingError_; }  // the system's error code; 0 when the file is open

    struct Status {
        u64 size;
        u64 lastWriteTime;
        bool operator==(const Status&) const = default;
    };
    std::optional<Status> GetStatus() const;
    // Returns how many bytes were read: fewer than `size` at the end of the file. None if reading failed.
    std::optional<u64> Read(u64 offset, void* data, u64 size) const;
    bool Write(u64 offset, const void* data, u64 size);
    bool SetSize(u64 size);

    // Conflicts only with locks of other File objects, in this process too, and not if both are shared.
    // Closing the file releases its locks. Files that are open for reading only can get only shared locks.
    bool TryLock(u64 offset, u64 length, LockMode mode);
    bool Unlock(u64 offset, u64 length);

  private:
    int descriptor_ = -1;
    u32 openingError_ = 0;
};

struct FolderItem {
    std::string name;
    bool isFolder;
    u64 size;
    u64 lastAccessTime;
};

PLATFORM_API bool IsFolder(std::string_view path);
// Creates one level, for the current user only. Fails if the folder exists or its parent is missing.
PLATFORM_API bool CreateFolder(std::string_view path);
PLATFORM_API std::vector<FolderItem> ListFolder(std::string_view path);
// Fails while the file is open anywhere.
PLATFORM_API bool DeleteFile(std::string_view path);

// The current user's folder for data that stays on this machine; none when the account has no such folder.
PLATFORM_API std::optional<std::string> LocalAppDataFolder();

}  // namespace platform

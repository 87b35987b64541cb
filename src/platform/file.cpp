#include "platform/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <limits>
#include <memory>

#include "platform/machine.h"
#include "platform/path.h"

namespace platform {

namespace {

u64 SystemTime(const timespec& time) {
    constexpr u64 SecondsFrom1601To1970 = 11'644'473'600;
    constexpr u64 StepsInSecond = 10'000'000;
    return (static_cast<u64>(time.tv_sec) + SecondsFrom1601To1970) * StepsInSecond +
           static_cast<u64>(time.tv_nsec) / 100;
}

u32 SystemErrorCode(int error) {
    switch (error) {
        case EWOULDBLOCK:
            return File::SharingViolation;
        case ENOENT:
        case ENOTDIR:
            return 3;  // path not found
        default:
            return 5;  // access denied
    }
}

bool HasName(int descriptor) {
    struct stat status;
    return fstat(descriptor, &status) == 0 && status.st_nlink > 0;
}

// Implements the system's sharing rules with a whole-file lock of the host. Open files have a shared lock,
// and DeleteFile needs an exclusive one. A program that does not share its file has an exclusive lock, too.
int OpenShared(const std::string& hostPath, FileAccess access) {
    const int flags = (access == FileAccess::ReadOnly ? O_RDONLY : O_RDWR) | O_CREAT | O_CLOEXEC;
    for (;;) {
        const int descriptor = open(hostPath.c_str(), flags, 0600);
        if (descriptor < 0) return -1;
        const bool shared = flock(descriptor, LOCK_SH | LOCK_NB) == 0;
        if (shared && HasName(descriptor)) return descriptor;
        const int error = errno;
        close(descriptor);
        errno = error;
        if (!shared) return -1;  // else it was deleted between the two calls
    }
}

bool SetRangeLock(int descriptor, short type, u64 offset, u64 length) {
    constexpr u64 Furthest = std::numeric_limits<off_t>::max();
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = static_cast<off_t>(std::min(offset, Furthest));
    const bool reachesTheEnd = length > Furthest - std::min(offset, Furthest);
    lock.l_len = reachesTheEnd ? 0 : static_cast<off_t>(length);
    return fcntl(descriptor, F_OFD_SETLK, &lock) == 0;
}

}  // namespace

File::File(std::string_view path, FileAccess access) : descriptor_(OpenShared(HostPath(path), access)) {
    if (descriptor_ < 0) openingError_ = SystemErrorCode(errno);
}

File::~File() {
    if (IsOpen()) close(descriptor_);
}

std::optional<File::Status> File::GetStatus() const {
    struct stat status;
    if (fstat(descriptor_, &status) != 0) return std::nullopt;
    return Status{static_cast<u64>(status.st_size), SystemTime(status.st_mtim)};
}

std::optional<u64> File::Read(u64 offset, void* data, u64 size) const {
    u64 done = 0;
    while (done < size) {
        const ssize_t count =
            pread(descriptor_, static_cast<u8*>(data) + done, size - done, static_cast<off_t>(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::nullopt;
        if (count == 0) break;
        done += static_cast<u64>(count);
    }
    return done;
}

bool File::Write(u64 offset, const void* data, u64 size) {
    u64 done = 0;
    while (done < size) {
        const ssize_t count = pwrite(descriptor_, static_cast<const u8*>(data) + done, size - done,
                                     static_cast<off_t>(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return false;
        done += static_cast<u64>(count);
    }
    return true;
}

bool File::SetSize(u64 size) {
    return ftruncate(descriptor_, static_cast<off_t>(size)) == 0;
}

bool File::TryLock(u64 offset, u64 length, LockMode mode) {
    return SetRangeLock(descriptor_, mode == LockMode::Exclusive ? F_WRLCK : F_RDLCK, offset, length);
}

bool File::Unlock(u64 offset, u64 length) {
    return SetRangeLock(descriptor_, F_UNLCK, offset, length);
}

bool IsFolder(std::string_view path) {
    struct stat status;
    return stat(HostPath(path).c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool CreateFolder(std::string_view path) {
    return mkdir(HostPath(path).c_str(), 0700) == 0;
}

std::vector<FolderItem> ListFolder(std::string_view path) {
    std::vector<FolderItem> items;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(HostPath(path).c_str()), closedir);
    if (folder == nullptr) return items;
    while (const dirent* item = readdir(folder.get())) {
        struct stat status;
        if (fstatat(dirfd(folder.get()), item->d_name, &status, 0) != 0) continue;
        items.push_back({item->d_name, S_ISDIR(status.st_mode), static_cast<u64>(status.st_size),
                         SystemTime(status.st_atim)});
    }
    return items;
}

bool DeleteFile(std::string_view path) {
    const std::string hostPath = HostPath(path);
    const int descriptor = open(hostPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return false;
    const bool isDeleted =
        flock(descriptor, LOCK_EX | LOCK_NB) == 0 && HasName(descriptor) && unlink(hostPath.c_str()) == 0;
    close(descriptor);
    return isDeleted;
}

std::optional<std::string> LocalAppDataFolder() {
    if (auto folder = WithMachine([](const Machine& m) { return m.localAppDataFolder; })) return folder;
    const char* variable = std::getenv("LocalAppData");
    if (variable == nullptr) return std::nullopt;
    return variable[0] == '/' ? SystemPath(variable) : variable;  // a shell of the host sets a host path
}

}  // namespace platform

#include "platform/trust.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/control.h"
#include "platform/machine.h"
#include "platform/path.h"

namespace platform {

namespace {

// Returns nothing if the path is not an ordinary file.
std::vector<u8> ReadWholeFile(const std::string& path) {
    struct Descriptor {
        const int number;
        ~Descriptor() {
            if (number >= 0) close(number);
        }
    } file{open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    struct stat status;
    if (fstat(file.number, &status) != 0 || !S_ISREG(status.st_mode)) return {};
    std::vector<u8> content(static_cast<std::size_t>(status.st_size));
    for (std::span<u8> rest = content; !rest.empty();) {
        const ssize_t count = read(file.number, rest.data(), rest.size());
        if (count <= 0) return {};
        rest = rest.subspan(static_cast<std::size_t>(count));
    }
    return content;
}

bool WriteAll(int file, std::span<const u8> content) {
    while (!content.empty()) {
        const ssize_t written = write(file, content.data(), content.size());
        if (written <= 0) return false;
        content = content.subspan(static_cast<std::size_t>(written));
    }
    return true;
}

// Returns a copy in memory that cannot be changed any more; -1 if that fails.
int MakeSealedCopy(std::span<const u8> content) {
    constexpr int Seals = F_SEAL_WRITE | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
    const int file = memfd_create("signed module", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (WriteAll(file, content) && fcntl(file, F_ADD_SEALS, Seals) == 0) return file;
    close(file);
    return -1;
}

}  // namespace

std::optional<SignedFile> SignedFile::Open(std::string_view path) {
    SignedFile file;
    file.content_ = ReadWholeFile(HostPath(path));
    file.digest_ = Sha256(file.content_);
    return WithMachine([&](const Machine& m) -> std::optional<SignedFile> {
        const auto signature = m.signatures.find(file.digest_);
        if (signature == m.signatures.end()) return std::nullopt;
        file.signer_ = signature->second;
        return std::move(file);
    });
}

Module SignedFile::Load() const {
    // The loader identifies a module by its path. So each content has a single copy, with a single path, for
    // the life of the process.
    static std::mutex mutex;
    static std::map<Digest, int> copies;
    std::lock_guard lock(mutex);
    int& copy = copies.try_emplace(digest_, -1).first->second;
    if (copy < 0) copy = MakeSealedCopy(content_);
    if (copy < 0) return {};
    return Module(dlopen(("/proc/self/fd/" + std::to_string(copy)).c_str(), RTLD_NOW | RTLD_LOCAL));
}

void control::SignFile(std::string_view path, std::string_view signer) {
    const Digest digest = Sha256(ReadWholeFile(HostPath(path)));
    WithMachine([&](Machine& m) { m.signatures.insert_or_assign(digest, signer); });
}

}  // namespace platform

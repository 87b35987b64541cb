#include "platform/trust.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/control.h"
#include "platform/machine.h"
#include "platform/path.h"

namespace platform {

namespace {

std::vector<u8> ReadWholeFile(const std::filesystem::path& path) {
    std::error_code failure;
    const std::uintmax_t size = std::filesystem::file_size(path, failure);
    if (failure) return {};  // also for a folder
    std::vector<u8> content(size);
    std::ifstream file(path, std::ios::binary);
    file.read(reinterpret_cast<char*>(content.data()), static_cast<std::streamsize>(content.size()));
    content.resize(static_cast<std::size_t>(file.gcount()));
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

// A copy in memory that nobody can change any more; -1 when it cannot be made.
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
    // The loader knows a module by its path. So each content keeps one copy, and with it one path, for the
    // life of the process.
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

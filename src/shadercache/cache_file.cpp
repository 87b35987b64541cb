#include "shadercache/cache_file.h"

#include <string>

#include "shadercache/errors.h"

namespace ShaderCache {

CacheFile::CacheFile(std::string_view path, CacheFileOpenMode mode) : file_(path, mode), lock_(file_) {
    if (file_.IsOpen()) return;
    const std::string message =
        "Error opening file: " + std::string(path) + ", error code: " + std::to_string(file_.OpeningError());
    if (file_.OpeningError() == platform::File::SharingViolation) {
        throw CacheFileSharedOpeningFailedException(message);
    }
    throw CacheFileOpeningFailedException(message);
}

u64 CacheFile::GetSize() const {
    const auto status = GetStatus();
    if (!status) throw CacheFileException("Failed getting file size.");
    return status->size;
}

u64 CacheFile::Read(u64 offset, std::span<u8> data) const {
    const auto count = file_.Read(offset, data.data(), data.size());
    if (!count) throw CacheFileReadFailedException("Failed overlapped reading.");
    return *count;
}

void CacheFile::Write(u64 offset, std::span<const u8> data) {
    if (file_.Write(offset, data.data(), data.size())) return;
    const auto status = GetStatus();
    const bool wasToGrow = status && status->size < offset + data.size();
    if (wasToGrow && file_.SetSize(offset)) throw CacheFileFullException("No room for the file to grow.");
    throw CacheFileWriteFailedException("Failed to write the file.");
}

void CacheFile::SetEndOfFile(u64 size) {
    if (!file_.SetSize(size)) throw CacheFileException("Failed setting end of file.");
}

}  // namespace ShaderCache

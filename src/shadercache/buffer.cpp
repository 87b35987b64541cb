#include "shadercache/buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace ShaderCache {

Buffer::Buffer(u64 size) : size_(size) {
    if (size == 0) return;
    data_ = static_cast<u8*>(std::malloc(size));
    if (data_ == nullptr) throw std::bad_alloc();
}

Buffer::Buffer(void* data, u64 size, ReleaseFunction release) : Buffer(data == nullptr ? size : 0) {
    if (data == nullptr) return;
    data_ = static_cast<u8*>(data);
    size_ = size;
    release_ = std::move(release);
}

Buffer::Buffer(std::span<const u8> data) : Buffer(data.size()) {
    if (size_ != 0) std::memcpy(data_, data.data(), size_);
}

Buffer::~Buffer() {
    if (release_ && data_ != nullptr) {
        release_(data_);
    } else {
        std::free(data_);
    }
}

void Buffer::Resize(u64 size) {
    if (size <= size_) {
        std::fill(data_ + size, data_ + size_, 0);
        size_ = size;
        return;
    }
    Buffer resized(size);
    std::fill(std::copy_n(data_, size_, resized.data_), resized.data_ + size, 0);
    Swap(resized);
}

void* Buffer::Release() {
    size_ = 0;
    release_ = {};
    return std::exchange(data_, nullptr);
}

bool Buffer::operator==(const Buffer& other) const {
    return std::ranges::equal(Bytes(), other.Bytes());
}

void Buffer::Swap(Buffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    release_.swap(other.release_);
}

}  // namespace ShaderCache

#pragma once

#include <functional>
#include <span>

#include "base/types.h"

namespace ShaderCache {

// Bytes with the function that releases them. What the buffer allocates itself comes from the process heap
// and is not initialized.
class Buffer {
  public:
    using ReleaseFunction = std::function<void(void*)>;

    Buffer() = default;
    explicit Buffer(u64 size);
    explicit Buffer(std::span<const u8> data);
    // Takes over `data`, which must come from the process heap unless there is a release function. If `data`
    // is null, allocates `size` bytes instead.
    Buffer(void* data, u64 size, ReleaseFunction release = {});
    Buffer(const Buffer& other) : Buffer(other.Bytes()) {}
    Buffer(Buffer&& other) noexcept { Swap(other); }
    Buffer& operator=(Buffer other) noexcept {
        Swap(other);
        return *this;
    }
    ~Buffer();

    u8* Data() { return data_; }
    const u8* Data() const { return data_; }
    u64 Size() const { return size_; }
    std::span<const u8> Bytes() const { return {data_, size_}; }

    void Reset(void* data, u64 size, ReleaseFunction release = {}) {
        *this = Buffer(data, size, std::move(release));
    }
    // New bytes are zero. A buffer that shrinks keeps its storage, and clears what it cuts off.
    void Resize(u64 size);
    // Gives up the storage: the caller must release it.
    void* Release();

    bool operator==(const Buffer& other) const;

  private:
    void Swap(Buffer& other) noexcept;

    u8* data_ = nullptr;
    u64 size_ = 0;
    ReleaseFunction release_;
};

}  // namespace ShaderCache

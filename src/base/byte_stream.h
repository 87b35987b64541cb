#pragma once

#include <span>

#include "base/bytes.h"

namespace base {

// Writes packed bytes from front to back. Without a destination it only counts them: the same function can
// first measure the data, then write it.
class ByteWriter {
  public:
    ByteWriter() = default;
    explicit ByteWriter(void* destination) : destination_(static_cast<u8*>(destination)) {}

    void Write(const void* data, std::size_t size) {
        if (destination_ != nullptr && size != 0) std::memcpy(destination_ + position_, data, size);
        position_ += size;
    }
    template <class T>
    void Write(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        Write(&value, sizeof value);
    }
    std::size_t Position() const { return position_; }

  private:
    u8* destination_ = nullptr;
    std::size_t position_ = 0;
};

// Reads packed bytes that may be damaged. A read past the end returns null or zero, and so do all later
// reads: check `IsWhole` once at the end.
class ByteReader {
  public:
    explicit ByteReader(std::span<const u8> bytes) : bytes_(bytes) {}

    // Returns the next `size` bytes in place, without a copy.
    const u8* Take(u64 size) {
        if (size > bytes_.size() - position_) isWhole_ = false;
        if (!isWhole_) return nullptr;
        const u8* data = bytes_.data() + position_;
        position_ += size;
        return data;
    }
    template <class T>
    T Read() {
        const u8* data = Take(sizeof(T));
        return data != nullptr ? Load<T>(data) : T{};
    }
    // Marks the data as damaged, for callers that find an error themselves.
    void Fail() { isWhole_ = false; }
    bool IsWhole() const { return isWhole_; }
    std::size_t Position() const { return position_; }

  private:
    std::span<const u8> bytes_;
    std::size_t position_ = 0;
    bool isWhole_ = true;
};

}  // namespace base

#pragma once

#include <cstring>
#include <type_traits>

#include "ddi/fixed_states.h"

namespace BRIVO {
struct FenceArguments;
}

namespace sim {

inline constexpr u8 GarbageByte = 0xCD;

template <class T>
void ClearPadding(T& record) {
    __builtin_clear_padding(&record);
}
// If a record has an array of other records, the built-in function of g++ 12 clears fields too, not only
// padding.
inline void ClearPadding(ddi::BlendDescription& blend) {
    for (ddi::TargetBlendDescription& target : blend.targets) __builtin_clear_padding(&target);
    __builtin_clear_padding(&blend.library);
}

// An output record for the driver to fill, with garbage in it.
template <class T>
T Unwritten() {
    T answer;
    std::memset(static_cast<void*>(&answer), GarbageByte, sizeof answer);
    return answer;
}

// An older form of a record, which has only the first `size` bytes. Garbage follows them.
template <class T>
T EndingAt(std::size_t size, T record) {
    std::memset(reinterpret_cast<u8*>(&record) + size, GarbageByte, sizeof record - size);
    return record;
}

// The copy of a record that the driver gets for one call. Its padding contains garbage, and the whole copy is
// overwritten with garbage after the call.
template <class T>
class PassedRecord {
  public:
    explicit PassedRecord(const T* record) : isNull_(record == nullptr) {
        if (isNull_) return;
        Fill(0xFF);
        ClearPadding(copy_);
        for (std::size_t i = 0; i < sizeof(T); ++i)
            Bytes()[i] = Bytes()[i] == 0 ? GarbageByte : reinterpret_cast<const u8*>(record)[i];
    }
    ~PassedRecord() {
        Fill(GarbageByte);
        asm volatile("" : : "r"(&copy_) : "memory");  // otherwise the compiler removes Fill
    }
    PassedRecord(const PassedRecord&) = delete;
    PassedRecord& operator=(const PassedRecord&) = delete;

    operator const T*() const { return isNull_ ? nullptr : &copy_; }

  private:
    u8* Bytes() { return reinterpret_cast<u8*>(&copy_); }
    void Fill(u8 value) { std::memset(Bytes(), value, sizeof(T)); }

    union {
        T copy_;
    };
    bool isNull_;
};

// Handles are not copied: the address itself is the handle. Nor are the arguments of fences, whose layout the
// simulator does not know.
template <class T>
concept IsPassedRecord = std::is_class_v<T> && !std::is_same_v<T, BRIVO::HandleRecord> &&
                         !std::is_same_v<T, BRIVO::FenceArguments>;

template <class T>
T Pass(T argument) {
    return argument;
}
template <IsPassedRecord T>
PassedRecord<T> Pass(const T* record) {
    return PassedRecord<T>(record);
}

}  // namespace sim

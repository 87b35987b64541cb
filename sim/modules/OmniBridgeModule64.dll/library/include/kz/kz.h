#pragma once

// The basic declarations for KZ texts, which are C++ without the standard library. A kernel runs once for
// each hardware thread. The options give the size of a group, as LWS_SIZE_X, LWS_SIZE_Y and LWS_SIZE_Z.

// Declares the one kernel of a text. The compiler module recognizes it by this visibility.
#define KZ_KERNEL extern "C" [[gnu::visibility("protected")]] void

using uint = unsigned int;
// For memory only: calculations are in single precision.
using half = __fp16;

// From work_group.cpp.
unsigned long get_group_id(uint dimension);
unsigned long get_local_id(uint dimension);

namespace kz {

// An untyped buffer, addressed in bytes.
struct Buffer {
    unsigned char* bytes;
};

// A vector in registers, with [] and element-wise arithmetic; {} is all zeros.
template <class Element, uint Count>
using Vector [[gnu::vector_size(Count * sizeof(Element))]] = Element;

enum Dimension : uint { X, Y, Z };

inline uint GroupId(Dimension dimension) {
    return static_cast<uint>(get_group_id(dimension));
}

// The thread's place in its group.
inline uint LocalId(Dimension dimension) {
    return static_cast<uint>(get_local_id(dimension));
}

}  // namespace kz

#pragma once

#include "base/types.h"

// What the stand-in compiler makes of a token stream, and the GPU finds as the kernel's code: the compiler's
// mark, a `TokenKernel`, its `RegisterRange`s, and the stream as it was.

namespace sim::shader {

struct TokenKernel {
    static constexpr u64 Offset = 32;             // in the code
    static constexpr u64 Magic = 0x534E454B4F54;  // "TOKENS"
    u64 magic = Magic;
    u32 rangeCount;
    u32 tokenCount;
};

// Kernels name a view by its offset in the bound descriptor heap, shifted up by this.
inline constexpr u32 ViewNameShift = 6;

enum class RegisterClass : u32 { ShaderResource, UnorderedAccess, ConstantBuffer, GroupShared };

// Where the kernel finds what is bound to some registers, as the root signature laid it down.
struct RegisterRange {
    enum class Place : u32 {
        Table,      // the argument names the first view of a descriptor table
        Address,    // the argument is the address of a buffer, whose end nobody knows
        Constants,  // the argument is the buffer itself
    };

    RegisterClass registers;
    u32 space;
    u32 first;
    u32 count;
    Place place;
    u32 argument;         // its offset in the dispatch's constants
    u32 firstDescriptor;  // in the table
    u32 size;             // of constants, in bytes
};

}  // namespace sim::shader

#pragma once

#include "base/types.h"

// The kernel code that the stand-in compiler makes from a token stream, and that the simulated GPU reads: the
// compiler's mark, a `TokenKernel`, its `RegisterRange`s, and the unchanged stream.

namespace sim::shader {

struct TokenKernel {
    static constexpr u64 Offset = 32;             // in the code
    static constexpr u64 Magic = 0x534E454B4F54;  // "TOKENS"
    u64 magic = Magic;
    u32 rangeCount;
    u32 tokenCount;
};

// Kernels name a view by its offset in the bound descriptor heap, shifted left by this.
inline constexpr u32 ViewNameShift = 6;

enum class RegisterClass : u32 { ShaderResource, UnorderedAccess, ConstantBuffer, GroupShared };

// Where the kernel finds what is bound to a range of registers, as the root signature defines it.
struct RegisterRange {
    enum class Place : u32 {
        Table,      // the argument names the first view of a descriptor table
        Address,    // the argument is the address of a buffer of unknown size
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

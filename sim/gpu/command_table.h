#pragma once

#include <string_view>

#include "base/types.h"

namespace sim {

class Gpu;
struct Command;
struct GpuContext;

// One kind of command: how to know it, how long it is, what it does.
struct CommandKind {
    using Handler = void (Gpu::*)(GpuContext&, const Command&);
    const char* name;
    u32 header;
    u32 varying;     // bits of the header that differ from use to use
    u32 lengthBits;  // low bits of the header that hold the length less 2; 0: a single dword
    Handler run;     // null: nothing that a program can notice here

    u32 Dwords(u32 word) const { return lengthBits == 0 ? 1 : (word & ((1u << lengthBits) - 1)) + 2; }
};

// Null for a header that no command has.
const CommandKind* FindCommand(u32 header);
// A number below CommandKindCount for each kind; throws for a name that there is not.
u32 IndexOf(const CommandKind& kind);
u32 IndexOf(std::string_view name);
inline constexpr u32 MaximumCommandKinds = 128;

}  // namespace sim

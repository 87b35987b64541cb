#pragma once

#include <string_view>

#include "base/types.h"

namespace sim {

class Gpu;
struct Command;
struct GpuContext;

// One kind of command: how to recognize it, how long it is, what it does.
struct CommandKind {
    using Handler = void (Gpu::*)(GpuContext&, const Command&);
    const char* name;
    u32 header;
    u32 varying;     // bits of the header that can differ between commands of this kind
    u32 lengthBits;  // low bits of the header that hold the length less 2; 0: a single dword
    Handler run;     // null: StreamWalker handles it, or it has no effect here

    u32 Dwords(u32 word) const { return lengthBits == 0 ? 1 : (word & ((1u << lengthBits) - 1)) + 2; }
};

// Null for a header that no command has.
const CommandKind* FindCommand(u32 header);
// The index of a kind, below MaximumCommandKinds. Throws for an unknown name.
u32 IndexOf(const CommandKind& kind);
u32 IndexOf(std::string_view name);
inline constexpr u32 MaximumCommandKinds = 128;

}  // namespace sim

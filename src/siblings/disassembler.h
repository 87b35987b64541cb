#pragma once

#include "base/types.h"

// The module that turns the machine code of a kernel into a listing. Its entries return 0 for success.

namespace siblings {

struct DisassemblerContextOptions {
    u64 size = sizeof(DisassemblerContextOptions);
    u32 platform;
    u32 zero = 0;
};
static_assert(sizeof(DisassemblerContextOptions) == 16);

struct DisassemblyOptions {
    u64 size = sizeof(DisassemblyOptions);
    u64 zeros[2]{};
};
static_assert(sizeof(DisassemblyOptions) == 24);

using CreateDisassemblerContext = u32(const DisassemblerContextOptions*, void** context);
using ReleaseDisassemblerContext = u32(void* context);
// The listing belongs to the context.
using Disassemble = u32(void* context, const DisassemblyOptions*, const void* kernel, u32 size, void*, void*,
                        const char** listing);

}  // namespace siblings

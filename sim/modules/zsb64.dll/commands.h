#pragma once

#include "siblings/compiled_programs.h"

// The GPU commands of the stand-in's compute programs: they do the least that such a program can do.

namespace sim {

using namespace siblings;

// The lowest bits of the walker's dword 3, which the compiler sets.
inline constexpr u32 ProgramFlags = 0x2A;

// One hardware thread for each group, and one register of constants for it. The width is 8, 16 or 32: 16 if
// any other is asked for.
inline void Encode(CompiledCsProgram& program, u32 simdWidth, u32 maximumThreads, u64 argumentBytes) {
    const u32 width = simdWidth == 8 || simdWidth == 32 ? simdWidth : 16;
    const u32 arguments = static_cast<u32>((argumentBytes + 31) / 32);
    program.interfaceDescriptor[5] = 1 << 16;
    program.interfaceDescriptor[6] = 1;
    program.interfaceDescriptor[7] = arguments;
    program.frontEnd[0] = 0x70000007;
    program.frontEnd[3] = (maximumThreads - 1) << 16;
    program.walker[0] = 0x7105000D;
    program.walker[3] = ProgramFlags;
    program.walker[4] = width / 16 << 30;
    program.walker[13] = 0xFFFFFFFF;
    program.walker[14] = width == 32 ? 0xFFFFFFFF : (1u << width) - 1;
    program.constantBytes = (arguments + 1) * 32;
}

}  // namespace sim

#pragma once

#include "siblings/compiled_programs.h"

// The GPU commands of the stand-in's programs: each does the least that its kind of program can do.

namespace sim {

using namespace siblings;

inline void Encode(CompiledVsProgram& program) {
    program.vertexShader[0] = 0x78100007;
    program.generatedValues[0] = 0x784A0000;
    program.entrySize = 2;
}

inline void Encode(CompiledHsProgram& program) {
    program.hullShader[0] = 0x781B0007;
    program.tessellator[0] = 0x781C0002;
    program.entrySize = 4;
}

inline void Encode(CompiledDsProgram& program) {
    program.domainShader[0] = 0x781D0009;
    program.entrySize = 4;
}

inline void Encode(CompiledGsProgram& program) {
    program.geometryShader[0] = 0x78110008;
    program.streamOutput[0] = 0x781E0003;
    program.streamOutputDeclarations[0] = 0x79170101;
    program.entrySize = 2;
}

inline void Encode(CompiledPsProgram& program) {
    program.pixelShader[0] = 0x7820000A;
    program.pixelShader[6] = 1;  // kernel 0 alone
    program.pixelExtra[0] = 0x784F0000;
    program.pixelSetup[0] = 0x78140000;
    program.setupBackend[0] = 0x781F0004;
}

inline void Encode(CompiledAsProgram&) {}
inline void Encode(CompiledMsProgram&) {}

// One hardware thread for each group, and one register of constants for it.
inline void Encode(CompiledCsProgram& program, u32 simdWidth, u32 maximumThreads, u64 argumentBytes) {
    const u32 width = simdWidth != 0 ? simdWidth : 16;
    const u32 arguments = static_cast<u32>((argumentBytes + 31) / 32);
    program.interfaceDescriptor[5] = 1 << 16;
    program.interfaceDescriptor[6] = 1;
    program.interfaceDescriptor[7] = arguments;
    program.frontEnd[0] = 0x70000007;
    program.frontEnd[3] = (maximumThreads - 1) << 16;
    program.walker[0] = 0x7105000D;
    program.walker[4] = width / 16 << 30;
    program.walker[13] = 0xFFFFFFFF;
    program.walker[14] = width == 32 ? 0xFFFFFFFF : (1u << width) - 1;
    program.constantBytes = (arguments + 1) * 32;
}

}  // namespace sim

#pragma once

#include "base/types.h"

namespace sim {

// The body of a shader for a graphics stage: it describes the program that the stand-in compiler is to make.
// Any other code gives a program with the default traits.
struct ShaderTraits {
    u32 name = 0;  // shaders with different names are different shaders

    u32 inputs = 0;  // a bit for each element that a vertex shader reads, or attribute of a pixel shader
    u32 readsDriverConstants = 0;  // all of `DriverConstants` that its stage can have, and program data
    struct RootBuffer {
        u32 rootOffset, offset, registers;
    } buffer3{}, buffer2{};  // root constant-buffer views that are pushed
    u32 readsThroughBindingTable = 0;
    u32 scratchBytes = 0;  // of a thread: 1024 times a power of two
    u32 entrySize = 0;     // of its outputs in units of 64 bytes; 0 for the usual one
    u32 widths = 8;  // the sum of its kernels' SIMD widths: 8, 16, 32 (pixel shader) or 8, 4 (domain shader)
    u32 writesArrayIndex = 0, writesViewportIndex = 0;
    u32 readsViewIndex = 0;  // without view instancing; with it, every vertex shader reads the index
    u32 pixelControl = 0;    // more bits for dword 1 of `CmdPixelShaderExtra`
    // The offset in the root arguments of a descriptor table whose first texture the pixel shader reads; 0
    // for none. The table cannot be the first argument.
    u32 textureTable = 0;

    static constexpr u32 Magic = 0x54494152;
    u32 magic = Magic;
};

// The block of constants that the driver fills for a program with `readsDriverConstants`.
struct DriverConstants {
    u64 heapAddress;
    u64 dataAddress;  // of the program's data: the hash of the shader's code
    u64 workAddress;
    u32 firstSampler;
    u32 stencilReference;  // of a pixel shader
    u32 views[3];          // of a vertex shader that reads the view index
    u32 unused[5];
};
static_assert(sizeof(DriverConstants) == 64);

}  // namespace sim

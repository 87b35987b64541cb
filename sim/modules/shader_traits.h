#pragma once

#include "base/types.h"

namespace sim {

// The body of a shader for a graphics stage: it tells the stand-in compiler what kind of program to make. Any
// other code gives the plainest one.
struct ShaderTraits {
    u32 name = 0;  // shaders with different names are different shaders

    u32 inputs = 0;  // a bit for each element that a vertex shader reads, or attribute of a pixel shader
    u32 readsDriverConstants = 0;  // all of `DriverConstants` that its stage can have; it brings data too
    struct RootBuffer {
        u32 rootOffset, offset, registers;
    } buffer3{}, buffer2{};  // root constant-buffer views that are pushed
    u32 readsThroughBindingTable = 0;
    u32 scratchBytes = 0;  // of a thread: 1024 times a power of two
    u32 entrySize = 0;     // of its outputs in units of 64 bytes; 0 for the usual one
    u32 widths = 8;  // the sum of those of its kernels: 8, 16, 32 of a pixel shader; 8, 4 of a domain shader
    u32 writesArrayIndex = 0, writesViewportIndex = 0;
    u32 readsViewIndex = 0;  // a vertex shader in a pipeline without view instancing; with it, all do
    u32 pixelControl = 0;    // more bits for dword 1 of `CmdPixelShaderExtra`
    // A pixel shader reads the first texture of this descriptor table: its offset in the root arguments,
    // where it is not the first. 0 for none.
    u32 textureTable = 0;

    static constexpr u32 Magic = 0x54494152;
    u32 magic = Magic;
};

// The block of constants that the driver fills for such a program.
struct DriverConstants {
    u64 heapAddress;
    u64 dataAddress;  // there lies the hash of the shader's code
    u64 workAddress;
    u32 firstSampler;
    u32 stencilReference;  // of a pixel shader
    u32 views[3];          // of a vertex shader that reads the view index
    u32 unused[5];
};
static_assert(sizeof(DriverConstants) == 64);

}  // namespace sim

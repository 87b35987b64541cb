#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <stdexcept>
#include <string>

#include "sim/gpu/opencl/launch.h"

namespace sim::opencl {

// Compiled kernels are shared objects in the build folder, named by the hash of all that they were made from.
struct LibraryName {
    u64 words[2];

    std::string Path(const char* suffix) const {
        char digits[33];
        std::snprintf(digits, sizeof digits, "%016lx%016lx", words[0], words[1]);
        return KERNEL_CACHE_FOLDER "/" + std::string(digits) + suffix;
    }
};

struct KernelArgument {
    enum Kind : u8 { Buffer, Integer, Real };
    Kind kind;
    u8 size;
    u16 offset;  // in the constants of a dispatch
};

// How the argument for a buffer identifies the buffer.
enum class Addressing : u32 {
    Bindless,   // the offset of its view in the bound heap, times 64
    Stateless,  // its address
    // The buffers are the entries of the kernel's binding table, in their order. Without a table: bindless.
    BindingTable,
};

// The "instructions" of a kernel that was compiled from source, as they are stored in GPU memory. A
// precompiled kernel has the same form.
struct KernelBinary {
    static constexpr u64 Magic = 0x4C434E45504F;  // "OPENCL"
    LibraryName library;
    u32 localSize[3];
    // The work-items that a hardware thread runs: its sub-group. A KZ thread is a single item.
    u32 itemsPerThread;
    u64 magic = Magic;  // at the same offset in all kinds of code
    Addressing addressing;
    u32 argumentsComeFirst;  // in the constants, before the driver's values
    u32 argumentCount;
    u32 usesBarrier;
    KernelArgument arguments[MaxArguments];

    u32 ItemCount() const { return localSize[0] * localSize[1] * localSize[2]; }
};

// After the arguments, the constants have the local IDs of each thread's items, in 16 bits each: a row with
// all X, one with all Y and one with all Z, each in whole registers. A KZ thread, which is a single item, has
// its three IDs in one register, in 32 bits each.
inline constexpr u32 RegisterBytes = 32;

// The library stays loaded for the process.
template <class Function>
Function* FindInLibrary(const LibraryName& library, const char* symbol) {
    void* loaded = dlopen(library.Path(".so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (loaded == nullptr) throw std::runtime_error(dlerror());
    return reinterpret_cast<Function*>(dlsym(loaded, symbol));
}

}  // namespace sim::opencl

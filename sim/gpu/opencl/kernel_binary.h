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
    // Not used: the n-th buffer is the n-th entry of the kernel's binding table. Without a table: Bindless.
    BindingTable,
};

// The "instructions" of a kernel that was compiled from source, as they are stored in GPU memory. A
// precompiled kernel has the same form.
struct KernelBinary {
    static constexpr u64 Magic = 0x4C434E45504F;  // "OPENCL"
    LibraryName library;
    u32 localSize[3];
    // The size of a sub-group: the work-items that a hardware thread runs. 1 for KZ source.
    u32 itemsPerThread;
    u64 magic = Magic;  // at the same offset in all kinds of code
    Addressing addressing;
    u32 argumentsComeFirst;  // in the constants, before the driver's values
    u32 argumentCount;
    u32 usesBarrier;
    KernelArgument arguments[MaxArguments];

    u32 ItemCount() const { return localSize[0] * localSize[1] * localSize[2]; }
};

// The constants that all threads share are followed by the local IDs of each thread's items: a row with all
// X, one with all Y and one with all Z. An ID has 16 bits, and a row fills whole registers. A KZ thread is a
// single item: its three IDs have 32 bits each, in one register.
inline constexpr u32 RegisterBytes = 32;

// The library stays loaded until the process ends.
template <class Function>
Function* FindInLibrary(const LibraryName& library, const char* symbol) {
    void* loaded = dlopen(library.Path(".so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (loaded == nullptr) throw std::runtime_error(dlerror());
    return reinterpret_cast<Function*>(dlsym(loaded, symbol));
}

}  // namespace sim::opencl

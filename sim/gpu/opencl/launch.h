#pragma once

#include "base/types.h"

// What the simulated GPU and a kernel that was compiled for the host exchange.

namespace sim::opencl {

inline constexpr u32 MaxArguments = 64;
inline constexpr u32 MaxWorkItems = 1024;  // of one group
// Not a power of two, or the tops of all stacks would compete for the same cache lines.
inline constexpr u64 StackBytes = 256 * 1024 + 320;

struct HostRange {
    u64 start;
    u64 size;
};

struct WorkItemPlace {
    u32 localId[3];
    u32 subGroup;  // the items of a sub-group are adjacent in `Launch::items`
};

struct KernelFault {
    enum Kind : u32 { None, Read, Write, MissedBarrier, NoSuchItem };
    Kind kind;
    u32 item;
    HostRange access;
};

// The arguments of a kernel, as the host's calling convention passes them: each kind in its registers, and
// the rest on the stack.
struct HostArguments {
    u64 integers[6];
    double reals[8];
    struct Stack {
        u64 words[MaxArguments];
    } stack;
};

struct Launch {
    HostArguments arguments;
    HostRange buffers[MaxArguments];
    u8* notes[MaxArguments];  // a byte for each dword of a buffer; see BufferAccesses
    u32 bufferCount;

    u32 groupCount[3];
    u32 groupId[3];
    u32 localSize[3];
    u32 subGroupSize;
    u32 itemCount;
    const WorkItemPlace* items;
    u8* stacks;  // `StackBytes` for each item
};

// The function that every compiled kernel exports as "RunWorkGroup". It runs one group, up to the first
// fault. Only one call may run at a time.
using RunWorkGroupEntry = KernelFault(const Launch*);
// The function that every compiled kernel exports as "LocalMemoryBytes": the local memory that a group needs.
using LocalMemoryBytesEntry = u64();

}  // namespace sim::opencl

#pragma once

#include <cstddef>

#include "base/types.h"

// The GPU instrumentation tool, Vtrak. The driver never loads it: it attaches to the tool if that is already
// in the process. The first argument of most calls is the driver's device object.

namespace siblings {

// One compiled kernel.
struct VtrakKernelReport {
    struct Kind {
        enum : u32 { Hull = 1, Domain, Vertex, Pixel, Compute, Geometry };
    };
    u32 kind;
    u32 simdWidth;  // 0 when it is not known
    u64 pipeline;   // as in SubstituteKernel and NotifyDraw
    u32 word16;
    u64 size;
    u64 identifier;  // as in SubstituteKernel
    u64 binary;
    u64 reserved48;
    const void* reserved56;
    u64 word64;
    u64 word72;
    u32 word80;
};
static_assert(offsetof(VtrakKernelReport, size) == 24 && offsetof(VtrakKernelReport, word80) == 80);

// Filled by the tool. Entries that it does not need stay null.
struct VtrakEntries {
    void (*DeviceCreated)(void* device);
    void (*DeviceDestroyed)(void* device);
    // May write another start address for the kernel.
    void (*SubstituteKernel)(void* device, u64 kernel, u64 pipeline, u64 zero, u64 commandList, u64 draw,
                             u32* start);
    void (*ReportKernel)(void* device, const VtrakKernelReport*, const void* binary, u64 size);
    void (*NotifyDraw)(void* device, u64 pipeline, u64 commandList, u64 draw);
    // The queue's fence gets `fenceValue` when the lists are done.
    void (*NotifySubmit)(void* device, u64 queue, const u64* commandLists, u32 count, u64 sameQueue,
                         u64 fenceValue);
    void* reserved[4];
};
static_assert(sizeof(VtrakEntries) == 80);

struct VtrakBuffer {
    void* handle;
    void* cpuAddress;
    u64 gpuAddress;
    u32 size;
};

enum VtrakResult : u32 { VtrakOk = 0, VtrakFailed = 1, VtrakInvalid = 2, VtrakNoMemory = 3 };

// What the driver provides for the tool. Queues are identified as in NotifySubmit.
struct VtrakServices {
    VtrakResult (*AllocateBuffer)(void* device, u32 size, VtrakBuffer*);
    VtrakResult (*AllocateKernelBuffer)(void* device, u32 size, VtrakBuffer*);
    VtrakResult (*FreeBuffer)(void* device, VtrakBuffer*);
    VtrakResult (*FreeKernelBuffer)(void* device, VtrakBuffer*);
    VtrakResult (*WaitForQueue)(void* device, u64 queue, u64 fenceValue);
    VtrakResult (*HasQueueReached)(void* device, u64 queue, u64 fenceValue, bool* answer);
};

struct OpenVtrakArguments {
    u32 platform;
    u32 deviceId;
    u32 version;
    u32 one;
    const VtrakServices* services;
    VtrakEntries* entries;
    u64 context;  // in and out
    u64 reserved40;
};
static_assert(sizeof(OpenVtrakArguments) == 48);

using OpenVtrakEntry = u32(OpenVtrakArguments*);  // returns 0 on success

}  // namespace siblings

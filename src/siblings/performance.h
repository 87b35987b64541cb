#pragma once

#include "ddi/adapter.h"

// GPU performance tools reach the driver through two modules: qrdml64.dll, which knows the GPU's counters and
// writes the commands that read them, and qrdmd64.dll, which passes the driver's functions to the tool.

namespace siblings {

// A request for GPU commands: the module first returns their length, then writes them. ReadQueries takes the
// same record, to find the results of a query.
struct PerformanceCommand {
    enum Kind : u32 {
        Query = 20000,
        CopyQueries = 20002,
        Override = 40002,
        Marker = 50000,
        MarkerData = 50001,
    };
    enum Engine : u32 { Graphics = 0, Compute = 3 };

    // Memory of query results: its two addresses, and its registration with the module.
    struct QueryMemory {
        u64 gpuAddress;
        u64 cpuAddress;
        u64 registration;
    };
    struct QueryAddresses {
        u64 gpuAddress;
        u64 cpuAddress;
        u64 reserved;
    };

    u64 context;
    Kind kind;
    Engine engine;
    union {
        struct {
            QueryMemory memory;
            u32 index;
            u64 marker;  // the last one that the list has set before the query
            u8 phase;    // 1 begin, 0 end
        } query;
        struct {
            u64 sourceRegistration;
            u64 destinationRegistration;
            QueryAddresses source;
            QueryAddresses destination;
            u32 arguments[3];
        } copy;
        u32 marker;
        struct {
            u8 bytes[5];
            u32 value;
        } markerData;
    };
    void* commands;
    u32 size;
};

struct PerformanceRegistration {
    u64 context;
    u32 kind;  // PerformanceCommand::Query for RegisterQueries, 30000 for CreateHandle
    u32 count;
};

// Filled when a context is created. Entries return 0 on success; those that the module lacks stay null.
struct PerformanceEntries {
    void* gap0;
    u32 (*WriteCommands)(const PerformanceCommand*);                            // 1
    u32 (*GetCommandSize)(const PerformanceCommand*, u32* size);                // 2
    u32 (*ReleaseQueries)(u64 registration, void* queries, u64 flags);          // 3
    u32 (*ReadQueries)(const PerformanceCommand*);                              // 4
    u32 (*GetParameter)(u32 index, u32* value);                                 // 5
    u32 (*RegisterQueries)(const PerformanceRegistration*, u64* registration);  // 6
    void* gap7[2];
    u32 (*CreateHandle)(const PerformanceRegistration*, u64* handle);  // 9
    u32 (*CheckSubmission)(u64 handle, const u32* zero);               // 10
    void* gap11;
    u32 (*DestroyHandle)(u64 handle);  // 12
    void* gap13;
};
static_assert(sizeof(PerformanceEntries) == 14 * 8);

struct PerformanceOptions {
    u64 reserved0;
    u32 word8;
    u32 reserved12;
    u32 word16;
};

struct PerformanceContextDescription {
    ddi::HandleRecord* const* device;
    u64 runtimeDevice;
    u64 runtimeAdapter;
    decltype(ddi::KernelCallbacks::Escape) Escape;
    u8 one;
    const PerformanceOptions* options;
    u32 three;
    void** second;  // eight entries that the driver does not use
    PerformanceEntries* entries;
};

using CreatePerformanceContextEntry = u32(u64 versionAndDevice, const PerformanceContextDescription*,
                                          u64* context, void* device);
using DeletePerformanceContextEntry = u32(u64 context);

// The driver's functions that the tool may call.
struct PerformanceInterfaceBlock {
    u32 magic = 0xFFABCDFF;
    u32 version = 2;
    ddi::HandleRecord* device;
    const void* deviceCalls;  // tables of functions
    const void* listCalls;
    const void* bundleCalls;
    const void* queueCalls;
};
static_assert(sizeof(PerformanceInterfaceBlock) == 48);

struct OpenPerformanceArguments {
    u32 word0 = 256;
    u32 word4 = 0xFFFFFFFF;
    ddi::HandleRecord* device;
    const PerformanceInterfaceBlock* interface;
};

using OpenPerformanceEntry = u32(const OpenPerformanceArguments*);

// What the driver passes to the tool's callbacks.
struct PerformanceObject {
    u64 context;
    const ddi::HandleRecord* handle;
};
using PerformanceNotification = void(const PerformanceObject*, u32 kind);

// A tool's handle of its queries. The module gets it when they are released.
struct PerformanceQueryHandle : ddi::HandleRecord {
    u8 rest[504];
};
static_assert(sizeof(PerformanceQueryHandle) == 528);

// Arguments of the functions in the device table.
struct PerformanceQueryRequest {
    ddi::HandleRecord* queries;  // out
    u32 kind;                    // 0
    u32 isDisabled;              // the queries get no memory and are not registered with the module
    u32 count;
    u32 reserved[5];
};
static_assert(sizeof(PerformanceQueryRequest) == 40);

struct PerformanceReadRequest {
    u64 reserved;
    u32 size;
    u32 reserved12;
    u32 stride;
};

struct PerformanceHandleRequest {
    u64 handle;  // out
    u32 kind;    // 0
};

struct PerformanceValueRequest {
    u32 kind;
    u64 value;
};

struct PerformanceParameter {
    u32 type;
    u64 value;
};

// Arguments of the functions for command lists.
struct PerformanceMarker {
    u32 kind;
    u32 reserved4;
    union {
        u64 value;    // kind 0
        u32 data[6];  // kinds 1 and 2
    };
    u8 rest[40];
};
static_assert(sizeof(PerformanceMarker) == 72);

struct PerformanceOverride {
    u32 kind;
    u32 value;
};

struct PerformanceCopy {
    const ddi::HandleRecord* source;
    const ddi::HandleRecord* destination;
    u32 arguments[3];  // passed to the module unchanged
};

}  // namespace siblings

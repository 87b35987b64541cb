#pragma once

#include "base/handle.h"
#include "ddi/callbacks.h"
#include "ddi/front_end_block.h"
#include "ddi/version.h"

namespace ddi {

using BRIVO::HandleRecord;

struct CreateDeviceArguments {
    u64 runtimeDevice;
    u32 interfaceVersion;
    u32 version;
    const KernelCallbacks* kernelCallbacks;
    HandleRecord* device;  // private memory, as large as CalcPrivateDeviceSize has returned
    const CoreLayerCallbacks* coreLayerCallbacks;
    u32 flags;
};
static_assert(offsetof(CreateDeviceArguments, flags) == 40);

struct GetCapsArguments {
    u32 type;
    const void* query;
    void* data;
    u32 dataSize;
};

using FillDdiTableEntry = HRESULT(HandleRecord* adapter, u32 type, void* table, std::size_t size,
                                  u32 commandListKind, u64 runtimeTable);

struct AdapterTable {
    std::size_t (*CalcPrivateDeviceSize)(HandleRecord* adapter, const void* arguments);
    HRESULT (*CreateDevice)(HandleRecord* adapter, const CreateDeviceArguments*);
    HRESULT (*CloseAdapter)(HandleRecord* adapter);
    HRESULT (*GetSupportedVersions)(HandleRecord* adapter, u32* count, u64* versions);
    HRESULT (*GetCaps)(HandleRecord* adapter, const GetCapsArguments*);
    HRESULT (*GetOptionalDdiTables)(HandleRecord* adapter, u32* count, void* tables);
    FillDdiTableEntry* FillDdiTable;
    void (*DestroyDevice)(HandleRecord* device);
};
static_assert(sizeof(AdapterTable) == 64);

struct OpenAdapterArguments {
    u64 runtimeAdapter;
    void* adapter;  // in: OpenAdapterPrivateData; out: the adapter's handle
    const AdapterCallbacks* callbacks;
    AdapterTable* table;
};

inline constexpr u32 DeviceCoreTableType = 0;

using OpenAdapterEntry = HRESULT(OpenAdapterArguments*);

constexpr DdiVersion VersionOf(const CreateDeviceArguments& arguments) {
    return {static_cast<u64>(arguments.interfaceVersion) << 32 | arguments.version};
}

}  // namespace ddi

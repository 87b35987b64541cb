#pragma once

#include "ddi/adapter.h"

// The video module, qrd12dxva64.dll: decoding, processing and protected content.

namespace siblings {

// Filled by the module's open entry. Entries that stay null are not called.
struct VideoEntries {
    void* gap0[4];
    HRESULT (*GetCaps)(ddi::HandleRecord* adapter, const ddi::GetCapsArguments*);  // 4
    void* gap5;
    ddi::FillDdiTableEntry* FillDdiTable;  // 6
    void* gap7;
    u32 (*TranslateProtectedSession)(u64 session);  // 8
};
static_assert(sizeof(VideoEntries) == 72);

// What the driver provides for the module.
struct DriverServices {
    void* gap0;
    void* (*ObjectOfHandle[2])(const ddi::HandleRecord*);
    void* const* deviceCoreTables[6];  // one for each interface from 30 to 80; only one is set
};
static_assert(sizeof(DriverServices) == 72);

// What a device was created with.
struct VideoDeviceCreation {
    u32 version;
    const ddi::HandleRecord* device;
    u64 reserved16[2];
    const DriverServices* services;
    u64 reserved40;
    u32 pagingQueue;
    u32 pagingFence;
    const volatile u64* pagingFenceValue;
    const ddi::CoreLayerCallbacks* coreLayer;
    const void* layouts;  // the memory-layout module's client
    const ddi::AdapterCallbacks* adapterCallbacks;
    u64 reserved88;
};
static_assert(sizeof(VideoDeviceCreation) == 96 && offsetof(VideoDeviceCreation, pagingQueue) == 48 &&
              offsetof(VideoDeviceCreation, adapterCallbacks) == 80);

// What the module finds through the second word of a device's handle.
struct alignas(16) VideoDeviceContext {
    u8 reserved0[9];
    u8 withoutHevc;  // 9
    u8 withoutVp9;
    u8 withoutAv1;
    u8 reserved12[28];
    const void* adapter;  // 40
    u64 runtimeDevice;
    void* kernelCallbacks[65];  // 56: copied from the runtime's table, which is shorter in older versions
    u64 option;                 // 576: the value of device option 16
    VideoDeviceCreation creation;
    u8 reserved680[1036];
    i32 word1716;
    u8 reserved1720[3712];
    const char* registryPath;  // 5432: of the driver's key, below the machine's root
    u64 registryPathLength;
    u32 words5448[4];
    u64 word5464;
    u64 reserved5472[9];
    const ddi::HandleRecord* device;  // 5544
};
static_assert(sizeof(VideoDeviceContext) == 5552 && offsetof(VideoDeviceContext, adapter) == 40 &&
              offsetof(VideoDeviceContext, option) == 576 && offsetof(VideoDeviceContext, word1716) == 1716 &&
              offsetof(VideoDeviceContext, registryPath) == 5432 &&
              offsetof(VideoDeviceContext, device) == 5544);

using OpenDxva12Entry = void(VideoEntries*, u64 ddiVersion);

}  // namespace siblings

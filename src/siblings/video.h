#pragma once

#include "ddi/adapter.h"

// The video module, qrd12dxva64.dll: decoding, processing and protected content.

namespace siblings {

// Filled by the module's open entry. An entry that stays empty is not called.
struct VideoEntries {
    void* gap0[4];
    HRESULT (*GetCaps)(ddi::HandleRecord* adapter, const ddi::GetCapsArguments*);  // 4
    void* gap5;
    ddi::FillDdiTableEntry* FillDdiTable;  // 6
    void* gap7;
    u32 (*TranslateProtectedSession)(u64 session);  // 8
};
static_assert(sizeof(VideoEntries) == 72);

// What the driver lends the module.
struct DriverServices {
    void* gap0;
    void* (*ObjectBehind[2])(const ddi::HandleRecord*);
    void* const* deviceCoreTables[6];  // for interfaces 0xC001E to 0xC0050; one of them is set
};
static_assert(sizeof(DriverServices) == 72);

using OpenDxva12Entry = void(VideoEntries*, u64 ddiVersion);

}  // namespace siblings

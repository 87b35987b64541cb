#pragma once

#include "ddi/adapter.h"
#include "entry/video_module.h"

namespace BRIVO {

// The size in bytes of the device-core table of an interface, as the video module is asked for it.
std::size_t DeviceCoreTableSize(u32 interfaceVersion);

// Writes the table of an interface whole. `table` holds at least as many slots as the interface has.
void FillDeviceCoreTable(ddi::DdiVersion version, void** table);

HRESULT FillDdiTable(HandleRecord* adapter, u32 type, void* table, std::size_t size, u32 commandListKind,
                     u64 runtimeTable);
HRESULT GetOptionalDdiTables(HandleRecord* adapter, u32* count, void* tables);

}  // namespace BRIVO

#pragma once

#include <span>

#include "ddi/adapter.h"

namespace BRIVO {

// The size in bytes of the device-core table of a version, as the video module is asked for it.
std::size_t DeviceCoreTableSize(ddi::DdiVersion version);

// Writes the table of a version whole. `table` holds at least as many slots as the version has.
void FillDeviceCoreTable(ddi::DdiVersion version, void** table);
// The first slots of the table of command lists.
void FillDirectListTable(ddi::DdiVersion version, std::span<void*> table);

HRESULT FillDdiTable(HandleRecord* adapter, u32 type, void* table, std::size_t size, u32 commandListKind,
                     u64 runtimeTable);
HRESULT GetOptionalDdiTables(HandleRecord* adapter, u32* count, void* tables);

}  // namespace BRIVO

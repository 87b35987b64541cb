#pragma once

#include <span>

#include "ddi/adapter.h"

namespace BRIVO {

// The size in bytes of the device-core table of a version.
std::size_t DeviceCoreTableSize(ddi::DdiVersion version);

// Writes the complete table of a version. `table` must have room for all its slots.
void FillDeviceCoreTable(ddi::DdiVersion version, void** table);
// Writes the first slots of the command-list table, as many as `table` has.
void FillDirectListTable(ddi::DdiVersion version, std::span<void*> table);

HRESULT FillDdiTable(HandleRecord* adapter, u32 type, void* table, std::size_t size, u32 commandListKind,
                     u64 runtimeTable);
HRESULT GetOptionalDdiTables(HandleRecord* adapter, u32* count, void* tables);

}  // namespace BRIVO

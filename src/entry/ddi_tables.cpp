#include "entry/ddi_tables.h"

namespace BRIVO {

std::size_t DeviceCoreTableSize(u32) {
    return sizeof(DeviceCoreTable);
}
void FillDeviceCoreTable(ddi::DdiVersion, void**) {}
HRESULT FillDdiTable(HandleRecord*, u32, void*, std::size_t, u32, u64) {
    return E_NOTIMPL;
}
HRESULT GetOptionalDdiTables(HandleRecord*, u32*, void*) {
    return E_NOTIMPL;
}

}  // namespace BRIVO

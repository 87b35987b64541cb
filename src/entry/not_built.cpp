#include "cmdlist/entry.h"
#include "entry/device/entry.h"
#include "entry/slots.h"

namespace BRIVO {

HRESULT DeviceEntryNotBuilt(HandleRecord* device) {
    ReportDeviceError(device, E_NOTIMPL);
    return E_NOTIMPL;
}

HRESULT CommandListEntryNotBuilt(HandleRecord* commandList) {
    ReportCommandListError(commandList, E_NOTIMPL);
    return E_NOTIMPL;
}

}  // namespace BRIVO

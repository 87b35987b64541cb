#include "entry/adapter_caps.h"

namespace BRIVO {

HRESULT GetSupportedVersions(HandleRecord*, u32*, u64*) {
    return E_NOTIMPL;
}
HRESULT GetCaps(HandleRecord*, const ddi::GetCapsArguments*) {
    return E_NOTIMPL;
}

}  // namespace BRIVO

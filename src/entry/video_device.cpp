#include "entry/video_device.h"

namespace BRIVO {

HRESULT VideoGetCaps(HandleRecord*, const ddi::GetCapsArguments*) {
    return E_NOTIMPL;
}

}  // namespace BRIVO

#include "entry/open_adapter.h"

namespace BRIVO {

HRESULT OpenAdapter(ddi::OpenAdapterArguments*) {
    return E_NOTIMPL;
}

}  // namespace BRIVO

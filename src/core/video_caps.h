#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

// Asked before all others: answers the capabilities of protected content, E_NOTIMPL for everything else.
HRESULT VideoGetCaps(HandleRecord* adapter, const ddi::GetCapsArguments* query);

}  // namespace BRIVO

#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

// Answers the capabilities of protected content; E_NOTIMPL for all others.
HRESULT VideoGetCaps(HandleRecord* adapter, const ddi::GetCapsArguments* query);

}  // namespace BRIVO

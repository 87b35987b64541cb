#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

// Called first for every capability query, unless the video module has its own handler. Handles those about
// protected content, and returns E_NOTIMPL for all others.
HRESULT VideoGetCaps(HandleRecord* adapter, const ddi::GetCapsArguments* query);

}  // namespace BRIVO

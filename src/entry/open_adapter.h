#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

// Opens one adapter from the front-end's private block and fills the adapter table.
HRESULT OpenAdapter(ddi::OpenAdapterArguments* arguments);

}  // namespace BRIVO

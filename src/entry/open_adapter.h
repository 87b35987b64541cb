#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

// Opens the first adapter that the front end describes, and fills the adapter table.
HRESULT OpenAdapter(ddi::OpenAdapterArguments* arguments);

}  // namespace BRIVO

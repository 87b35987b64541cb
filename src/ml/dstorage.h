#pragma once

#include "ml/description.h"
#include "ml/hardware.h"
#include "ml/parameters.h"

// The operator that decompresses streams of data. The driver describes it, and refuses to create it.

namespace BRIVO {

extern const OperatorParameters DStorageParameters;

HRESULT QueryDStorageLimits(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO

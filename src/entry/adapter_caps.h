#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

HRESULT GetSupportedVersions(HandleRecord* adapter, u32* count, u64* versions);
HRESULT GetCaps(HandleRecord* adapter, const ddi::GetCapsArguments* query);

}  // namespace BRIVO

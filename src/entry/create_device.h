#pragma once

#include "ddi/adapter.h"

namespace BRIVO {

std::size_t CalcPrivateDeviceSize(HandleRecord* adapter, const void* arguments);
HRESULT CreateDevice(HandleRecord* adapter, const ddi::CreateDeviceArguments* arguments);
void DestroyDevice(HandleRecord* device);

}  // namespace BRIVO

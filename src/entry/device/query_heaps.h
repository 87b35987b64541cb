#pragma once

#include "core/device.h"
#include "ddi/queries.h"

namespace BRIVO {

void CreateQueryHeap(Device& device, const ddi::QueryHeapDescription* description, HandleRecord* handle);

}  // namespace BRIVO

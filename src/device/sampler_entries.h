#pragma once

#include "ddi/descriptors.h"
#include "entry/device.h"

namespace BRIVO {

void CreateSampler(Device& device, const ddi::CreateSamplerArguments* arguments, u64 descriptor);

}  // namespace BRIVO

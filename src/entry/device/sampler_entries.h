#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"

namespace BRIVO {

void CreateSampler(Device& device, const ddi::CreateSamplerArguments* arguments, u64 descriptor);

}  // namespace BRIVO

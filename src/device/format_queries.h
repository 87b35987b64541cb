#pragma once

#include "entry/device.h"

namespace BRIVO {

void CheckFormatSupport(Device& device, u32 format, u32* support);
void CheckMultisampleQualityLevels(Device& device, u32 format, u32 sampleCount, u32 flags, u32* levels);

}  // namespace BRIVO

#pragma once

#include "core/device.h"

// Extended features of a device (formerly called options), which the runtime queries or sets by number. Some
// belong to the driver itself, the others to the video part of a device.

namespace BRIVO {

void EnumerateDeviceOptions(Device& device, u32* count, u32* ids);
// Returns the option's value if `value` is not null, else its level of support.
void QueryDeviceOptionSupport(Device& device, u32 id, u32* level, u32* value);
// Does nothing: no option takes a number.
void SetDeviceOption(Device& device, u32 id, u32 value);
void SetDeviceOptionData(Device& device, u32 id, const void* data, u32 size);

// Always reports that the driver needs no further measurements.
void SetBackgroundProcessingMode(Device& device, u32 mode, u32 measurements, u32* needsMeasurements);

}  // namespace BRIVO

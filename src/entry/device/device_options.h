#pragma once

#include "core/device.h"

// Extended features of a device (once its options), which the runtime asks for by number. Two are
// the driver's own, others belong to the video part of a device.

namespace BRIVO {

void EnumerateDeviceOptions(Device& device, u32* count, u32* ids);
// With `value` the option's value is asked for, else its level of support.
void QueryDeviceOptionSupport(Device& device, u32 id, u32* level, u32* value);
// There is no option that takes a number.
void SetDeviceOption(Device& device, u32 id, u32 value);
void SetDeviceOptionData(Device& device, u32 id, const void* data, u32 size);

// The driver makes no use of further measurements.
void SetBackgroundProcessingMode(Device& device, u32 mode, u32 measurements, u32* wantsMeasurements);

}  // namespace BRIVO

#pragma once

#include "core/device.h"

namespace BRIVO {

// Tells the kernel-mode driver of a device, with a context that exists only for that.
void NotifyKernelDriver(const Device& device);

}  // namespace BRIVO

#pragma once

#include "core/device.h"

namespace BRIVO {

// Notifies the kernel-mode driver of a new device, with a context that is created only for that.
void NotifyKernelDriver(const Device& device);

}  // namespace BRIVO

#pragma once

#include "core/device.h"

namespace BRIVO {

// Notifies the kernel-mode driver of a new device, by creating a context and destroying it at once.
void NotifyKernelDriver(const Device& device);

}  // namespace BRIVO

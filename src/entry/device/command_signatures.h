#pragma once

#include "core/device.h"
#include "ddi/indirect.h"

namespace BRIVO {

void CreateCommandSignature(Device& device, const ddi::CommandSignatureDescription* description,
                            HandleRecord* handle);

}  // namespace BRIVO

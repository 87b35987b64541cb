#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"

// The device-core entries for the views of render targets and depth buffers.

namespace BRIVO {

void CreateRenderTargetView(Device& device, const ddi::RenderTargetViewDescription* description, u64 slot);
void CreateDepthStencilView(Device& device, const ddi::DepthStencilViewDescription* description, u64 slot);

}  // namespace BRIVO

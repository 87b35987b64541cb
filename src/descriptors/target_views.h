#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"
#include "gpu/commands/graphics.h"

// The device-core entries for the views of render targets and depth buffers.

namespace BRIVO {

class Resource;

// What the texture decides in the commands of all its depth views. The driver's own work on it needs them
// too.
CmdDepthBuffer DescribeDepthSurface(const Resource& resource, ddi::Format format);
CmdHierDepthBuffer EncodeHierDepthBuffer(const Resource& resource);

void CreateRenderTargetView(Device& device, const ddi::RenderTargetViewDescription* description, u64 slot);
void CreateDepthStencilView(Device& device, const ddi::DepthStencilViewDescription* description, u64 slot);

}  // namespace BRIVO

#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"
#include "gpu/commands/graphics.h"

// The device-core entries for the views of render targets and depth buffers.

namespace BRIVO {

class Resource;

// What the depth commands of all views of a texture have in common. Built-in operations use it too.
CmdDepthBuffer DescribeDepthSurface(const Resource& resource, ddi::Format format);
CmdHierDepthBuffer EncodeHierDepthBuffer(const Resource& resource);

void CreateRenderTargetView(Device& device, const ddi::RenderTargetViewDescription* description, u64 slot);
void CreateDepthStencilView(Device& device, const ddi::DepthStencilViewDescription* description, u64 slot);

}  // namespace BRIVO

#pragma once

#include "core/device.h"
#include "ddi/format.h"

namespace BRIVO {

class Resource;

void CheckFormatSupport(Device& device, ddi::Format format, u32* support);
void CheckMultisampleQualityLevels(Device& device, ddi::Format format, u32 sampleCount, u32 flags,
                                   u32* levels);

// Returns how many mips of a reserved resource share tiles, and how many tiles they share.
void GetMipPacking(Device& device, const Resource& resource, u32* packedMips, u32* tiles);

}  // namespace BRIVO

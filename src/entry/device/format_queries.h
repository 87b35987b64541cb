#pragma once

#include "core/device.h"
#include "ddi/format.h"

namespace BRIVO {

class Resource;

void CheckFormatSupport(Device& device, ddi::Format format, u32* support);
void CheckMultisampleQualityLevels(Device& device, ddi::Format format, u32 sampleCount, u32 flags,
                                   u32* levels);

// Returns how many mips of a reserved texture share tiles, and how many tiles they share. A buffer counts as
// two mips that share all its tiles.
void GetMipPacking(Device& device, const Resource& resource, u32* packedMips, u32* tiles);

}  // namespace BRIVO

#pragma once

#include "base/types.h"

// Copies between buffers. Their bytes are drawn as a few rectangles, which are as wide as their pitch.

namespace BRIVO {

class KernelDispatchPackage;
class Resource;

struct BufferCopyParams {
    const Resource& destination;
    u64 destinationOffset;
    const Resource& source;
    u64 sourceOffset;
    u64 size;  // not 0
};

// Copies 16 bytes at once if both addresses and the size are multiples of 16, else byte by byte.
void BuildCopyKernelArgsFlag0Mode6(const BufferCopyParams& copy, KernelDispatchPackage& package);
// Copies 16 bytes at once whatever the addresses, except at the ends and in copies of less than 128 bytes.
void BuildCopyKernelArgsMode6Pair(const BufferCopyParams& copy, KernelDispatchPackage& package);
// Like BuildCopyKernelArgsMode6Pair, for a tile of a reserved buffer.
void BuildCopyBufferTileKernelArgs(const BufferCopyParams& copy, KernelDispatchPackage& package);

}  // namespace BRIVO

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

// Copies a buffer: 16 bytes at once where addresses and size allow it, else single ones.
void BuildCopyKernelArgsFlag0Mode6(const BufferCopyParams& copy, KernelDispatchPackage& package);
// Moves 16 bytes at once whatever the addresses, between a head and a tail of single ones.
void BuildCopyKernelArgsMode6Pair(const BufferCopyParams& copy, KernelDispatchPackage& package);
// The same for a tile of a reserved buffer.
void BuildCopyBufferTileKernelArgs(const BufferCopyParams& copy, KernelDispatchPackage& package);

}  // namespace BRIVO

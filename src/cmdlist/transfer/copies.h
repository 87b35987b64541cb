#pragma once

#include "ddi/command_list.h"
#include "ddi/copies.h"

// What lies outside a texture or a footprint is not copied, and nothing is with a resource whose creation
// failed. Bytes outside a buffer, a subresource that there is not, and sides whose elements or samples differ
// are E_INVALIDARG.

namespace BRIVO {

class CommandList;
class Resource;
struct CopySurface;

void CopyBufferRegion(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size);
void CopyTextureRegion(CommandList& list, const ddi::BufferPlacement* destination,
                       ddi::CopyKind destinationKind, u32 x, u32 y, u32 z, const ddi::BufferPlacement* source,
                       ddi::CopyKind sourceKind, const ddi::Box* box);
void ResourceCopy(CommandList& list, const HandleRecord* destination, const HandleRecord* source);

// For other work that comes down to a copy.
void CopySubresourceRegion(CommandList& list, const Resource& destination, u32 destinationSubresource, u32 x,
                           u32 y, u32 z, const Resource& source, u32 sourceSubresource, const ddi::Box* box);
// In front of a copy: the next resolve has to know in which format it went through the compression.
void NoteCompressedFormats(CommandList& list, const CopySurface& destination, const CopySurface& source);

}  // namespace BRIVO

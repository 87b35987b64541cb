#pragma once

#include "ddi/command_list.h"
#include "ddi/copies.h"

// Copies leave out what lies outside a texture or a footprint, and do nothing with a resource whose creation
// has failed. They throw E_INVALIDARG for bytes outside a buffer, a subresource that does not exist, and a
// source and destination that differ in element size or sample count.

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

// Copies between two subresources, for resolves that need only a copy.
void CopySubresourceRegion(CommandList& list, const Resource& destination, u32 destinationSubresource, u32 x,
                           u32 y, u32 z, const Resource& source, u32 sourceSubresource, const ddi::Box* box);
// Called before a copy. Notes in the AuxStateRecord of each side with lossless compression that it may be
// compressed now, so that the next resolve is not skipped.
void NoteCompressedFormats(CommandList& list, const CopySurface& destination, const CopySurface& source);

}  // namespace BRIVO

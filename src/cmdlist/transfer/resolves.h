#pragma once

#include "ddi/clears.h"
#include "ddi/format.h"

// Resolves of multisampled textures; other textures are copied. What lies outside one of the two subresources
// is left out, and nothing is resolved if the format does not fit both textures.

namespace BRIVO {

class CommandList;
class Resource;

void ResourceResolveSubresource(CommandList& list, const Resource& destination, u32 destinationSubresource,
                                const Resource& source, u32 sourceSubresource, ddi::Format format);
// Without a rectangle, resolves the whole source.
void ResourceResolveSubresourceRegion(CommandList& list, const Resource& destination,
                                      u32 destinationSubresource, u32 x, u32 y, const Resource& source,
                                      u32 sourceSubresource, const ddi::Rect* rect, ddi::Format format,
                                      ddi::ResolveMode mode);

}  // namespace BRIVO

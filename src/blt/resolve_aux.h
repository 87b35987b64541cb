#pragma once

#include "blt/clear_color_record.h"
#include "blt/dispatch_package.h"
#include "blt/subresources.h"

namespace BRIVO {

class Resource;

struct ResolveAuxSurfaceParams {
    const Resource& texture;
    SubresourceRange range;
    bool fullResolve;  // resolves lossless compression too; else only blocks that a fast clear has marked
    // Stores in the AuxStateRecord that the texture is fast-cleared to its own clear value. `isCompressed`
    // stays as it is if the texture can have lossless compression.
    bool resetsRecord;
    bool isPredicated;
};

// Writes out the pixels that are fast-cleared and, with `fullResolve`, those that are compressed.
void BuildResolveAuxSurfaceKernelArgs(const ResolveAuxSurfaceParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

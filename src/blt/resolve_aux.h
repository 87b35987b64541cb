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
    // Resets the AuxStateRecord to the resource's own format and clear value. `isCompressed` stays as it is
    // if the texture can have lossless compression.
    bool resetsRecord;
    bool isPredicated;
};

// Writes pixels out, so that the texture can be read without its compression surface.
void BuildResolveAuxSurfaceKernelArgs(const ResolveAuxSurfaceParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

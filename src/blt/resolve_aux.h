#pragma once

#include "blt/clear_color_record.h"
#include "blt/dispatch_package.h"
#include "blt/subresources.h"

namespace BRIVO {

class Resource;

struct ResolveAuxSurfaceParams {
    const Resource& texture;
    SubresourceRange range;
    bool fullResolve;  // also of lossless compression; else only of what a fast clear has marked
    // The AuxStateRecord starts anew, with the resource's own format and clear value, but for the note that
    // the texture may be compressed.
    bool startsRecord;
    bool isPredicated;
};

// Writes the pixels for which the compression surface stands.
void BuildResolveAuxSurfaceKernelArgs(const ResolveAuxSurfaceParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

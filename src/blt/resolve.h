#pragma once

#include "blt/dispatch_package.h"

namespace BRIVO {

class Resource;

struct ResolveKernelParams {
    struct Side {
        const Resource& texture;
        u32 subresource;
        u32 format;  // the GPU's code
        Area area;   // both are of one size, and not empty
    };
    Side destination;
    Side source;
    bool resolvesStencil;
    bool regionGiven;  // else it is all of two textures with one slice
    u32 kernel;
};

// Makes one pixel of the samples of each.
void BuildResolveKernelArgs(const ResolveKernelParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

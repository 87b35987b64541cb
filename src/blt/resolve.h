#pragma once

#include "blt/dispatch_package.h"

namespace BRIVO {

class Resource;

struct ResolveRegion {
    Area destination;  // both are of one size, and not empty
    Area source;
    u32 destinationMip;
    u32 destinationFirstSlice;
    u32 sourceFirstSlice;
    u32 sliceCount;
};

struct ResolveKernelParams {
    struct Side {
        const Resource& texture;
        u32 format;  // the GPU's code
    };
    Side destination;
    Side source;
    std::span<const ResolveRegion> regions;  // at least one
    bool resolvesStencil;
    bool regionGiven;  // else the one region is all of both textures
    u32 kernel;
};

// Makes one pixel of the samples of each.
void BuildResolveKernelArgs(const ResolveKernelParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

#pragma once

#include "blt/dispatch_package.h"

namespace BRIVO {

class Resource;

struct ResolveRegion {
    Area destination;  // as large as `source`, and not empty
    Area source;
    u32 destinationMip;
    u32 destinationFirstSlice;
    u32 sourceFirstSlice;
    u32 sliceCount;
};

struct ResolveKernelParams {
    struct Side {
        const Resource& texture;
        GpuFormat format;
    };
    Side destination;
    Side source;
    std::span<const ResolveRegion> regions;  // at least one
    bool resolvesStencil;
    bool regionGiven;  // if false, the only region covers one whole subresource of each texture
    u32 kernel;
};

// Combines the samples of each pixel into one.
void BuildResolveKernelArgs(const ResolveKernelParams& params, KernelDispatchPackage& package);

}  // namespace BRIVO

#pragma once

#include "blt/dispatch_package.h"

// What all copies have in common: the destination is the render target, and the kernel reads the source.

namespace BRIVO {

struct CopySetup {
    u32 kernel;
    u32 width;  // of the destination
    u32 height;
    u32 sampleCountCode = 0;
};

void BeginCopy(KernelDispatchPackage& package, const CopySetup& setup);
void BeginTileCopy(KernelDispatchPackage& package, const CopySetup& setup);

// `rectangle` are the arguments of a KernelRectangle.
template <class... Arguments>
void DrawCopyPiece(KernelDispatchPackage& package, const SurfaceStateDescriptor& target,
                   const SurfaceStateDescriptor& source, const Arguments&... rectangle) {
    package.EmitBindingTable(package.Bind(target, source));
    package.EmitVertexBuffer(package.AddRectangle<KernelRectangle>(rectangle...));
    package.EmitRectangles(1);
}

}  // namespace BRIVO

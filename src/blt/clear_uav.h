#pragma once

#include <span>

#include "ddi/rect.h"
#include "gpu/surface_state.h"

namespace BRIVO {

class KernelDispatchPackage;

struct ClearUavKernelParams {
    SurfaceStateDescriptor view;
    std::array<u32, 4> values;         // the format of the view takes them as they are
    std::span<const ddi::Rect> rects;  // none: all of the view
};

// The values are integers, or the bits of floats.
void BuildClearUavKernelArgs(const ClearUavKernelParams& clear, KernelDispatchPackage& package);
void BuildClearUavKernelArgsFloat(const ClearUavKernelParams& clear, KernelDispatchPackage& package);

}  // namespace BRIVO

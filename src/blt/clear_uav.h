#pragma once

#include <span>

#include "ddi/rect.h"
#include "gpu/surface_state.h"

namespace BRIVO {

class KernelDispatchPackage;

struct ClearUavKernelParams {
    SurfaceStateDescriptor view;
    std::array<u32, 4> values;
    std::span<const ddi::Rect> rects;  // none: all of the view
};

// Of integers, each channel gets the low bits as they are. Floats, given by their bits, are converted to the
// view's format.
void BuildClearUavKernelArgs(const ClearUavKernelParams& clear, KernelDispatchPackage& package);
void BuildClearUavKernelArgsFloat(const ClearUavKernelParams& clear, KernelDispatchPackage& package);

}  // namespace BRIVO

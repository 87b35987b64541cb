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

// Clears to integers: each channel gets the low bits of its value, without conversion.
void BuildClearUavKernelArgs(const ClearUavKernelParams& clear, KernelDispatchPackage& package);
// Clears to floats, which are given by their bits and converted to the view's format. Integer views and raw
// buffers get the bits unconverted.
void BuildClearUavKernelArgsFloat(const ClearUavKernelParams& clear, KernelDispatchPackage& package);

}  // namespace BRIVO

#pragma once

#include "sim/gpu/gpu.h"
#include "sim/gpu/surface_view.h"

namespace sim {

// Finds the code, constants and views of a dispatch in GPU memory, at the places that the commands give.
class DispatchMemory {
  public:
    DispatchMemory(GpuMemory& gpuMemory, const Dispatch& ofDispatch)
        : memory(gpuMemory), dispatch(ofDispatch) {}

    u64 CodeAddress() const;
    // The local memory that the kernel's descriptor grants each group.
    u32 LocalMemoryBytes() const;

    u64 ConstantBytes() const;
    // Throws GpuFault if the walker and the descriptor do not pass these bytes to the kernel.
    u64 AddressOfConstants(u64 offset, u64 size) const;
    template <class T>
    T Constant(u64 offset) const {
        return memory.Through(Cache::Constants).Load<T>(AddressOfConstants(offset, sizeof(T)));
    }

    // Returns the view that has this name in kernels, or the one that is `following` descriptors after it in
    // the bound heap.
    SurfaceView ViewNamed(u32 name, Cache cache, u64 following = 0) const;

    GpuMemory& memory;
    const Dispatch& dispatch;
};

}  // namespace sim

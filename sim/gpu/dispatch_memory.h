#pragma once

#include "sim/gpu/gpu.h"
#include "sim/gpu/surface_view.h"

namespace sim {

// What the kernel of a dispatch finds in GPU memory, where the commands say that it lies.
class DispatchMemory {
  public:
    DispatchMemory(GpuMemory& gpuMemory, const Dispatch& ofDispatch)
        : memory(gpuMemory), dispatch(ofDispatch) {}

    u64 CodeAddress() const;
    // What the kernel's descriptor grants each group.
    u32 LocalMemoryBytes() const;

    u64 ConstantBytes() const;
    // Throws GpuFault for bytes that walker and descriptor do not hand to the kernel.
    u64 AddressOfConstants(u64 offset, u64 size) const;
    template <class T>
    T Constant(u64 offset) const {
        return memory.Through(Cache::Constants).Load<T>(AddressOfConstants(offset, sizeof(T)));
    }

    // A view of the bound descriptor heap by the name that kernels have for it, or one of those that follow.
    SurfaceView ViewNamed(u32 name, Cache cache, u64 following = 0) const;

    GpuMemory& memory;
    const Dispatch& dispatch;
};

}  // namespace sim

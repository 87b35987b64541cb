#include "sim/gpu/scratch_check.h"

namespace sim {

void ScratchCheck::AddKernel(u64 kernel) {
    kernels_[kernel] = memory_.Load<u64>(kernel);
}

void ScratchCheck::CheckScratch(u64 start, u64 size) {
    memory_.Reach(start);
    memory_.Reach(start + size - 1);
    for (auto kernel = kernels_.lower_bound(start);
         kernel != kernels_.end() && kernel->first < start + size;) {
        if (memory_.Load<u64>(kernel->first) == kernel->second)
            throw GpuFault("Threads spill to " + Hex(start) + ", which overlaps the kernel at " +
                           Hex(kernel->first) + ".");
        kernel = kernels_.erase(kernel);
    }
}

}  // namespace sim

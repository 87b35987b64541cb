#include "sim/gpu/program_places.h"

namespace sim {

void ProgramPlaces::AddKernel(u64 kernel) {
    kernels_[kernel] = memory_.Load<u64>(kernel);
}

void ProgramPlaces::CheckScratch(u64 start, u64 size) {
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

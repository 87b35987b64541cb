#pragma once

#include <string>

#include "ml/mvn/description.h"

namespace BRIVO {

struct HardwareSwitches;

// Where the managed tensors lie in the persistent resource, in elements; 0 for the others.
struct MvnPersistentLayout {
    u32 bias = 0;
    u32 scale = 0;
    u64 bytes = 0;
};
MvnPersistentLayout LayOutManagedTensors(const MvnCreateDesc& mvn);

// How many work-items share a plane: a power of two, about as many as each of them then has elements.
u32 SelectMvnKernelVariant(const MvnCreateDesc& mvn, const HardwareSwitches& switches);

std::string FormatMvnKernelOptions(const MvnCreateDesc& mvn, const MvnPersistentLayout& persistent,
                                   u32 groupWidth);

}  // namespace BRIVO

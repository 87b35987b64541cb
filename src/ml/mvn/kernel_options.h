#pragma once

#include <string>

#include "ml/mvn/description.h"

namespace BRIVO {

struct HardwareSwitches;

// Where the managed tensors lie in the persistent resource, in elements; 0 for tensors that are not managed.
struct MvnPersistentLayout {
    u32 bias = 0;
    u32 scale = 0;
    u64 bytes = 0;
};
MvnPersistentLayout LayOutManagedTensors(const MvnCreateDesc& mvn);

// The number of work-items that share a plane. It is doubled until each gets at most 32 elements (rounded
// down), and no more elements than there are work-items, or until it reaches the limits for work-groups.
u32 SelectMvnKernelVariant(const MvnCreateDesc& mvn, const HardwareSwitches& switches);

std::string FormatMvnKernelOptions(const MvnCreateDesc& mvn, const MvnPersistentLayout& persistent,
                                   u32 groupWidth);

}  // namespace BRIVO

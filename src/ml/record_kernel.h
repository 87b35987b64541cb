#pragma once

#include <span>

#include "base/types.h"

namespace BRIVO {

class CommandList;
class MlKernel;

struct ThreadGroups {
    u32 x = 1;
    u32 y = 1;
    u32 z = 1;
    bool operator==(const ThreadGroups&) const = default;
};

// One run of a kernel. Its parameters are the buffers, then 32-bit values.
struct MlKernelDispatch {
    std::span<const u32> surfaces;  // the low halves of the buffers' descriptor handles
    std::span<const u32> constants;
    ThreadGroups groups;
    bool flushBefore = false;  // it reads what earlier kernels have written
};

// Comes before the kernels of each initialisation and execution.
void BeginMetaCommandRecording(CommandList& list);
// Takes no lock and allocates nothing outside growth.
void RecordMlKernelDispatch(CommandList& list, const MlKernel& kernel, const MlKernelDispatch& dispatch);

}  // namespace BRIVO

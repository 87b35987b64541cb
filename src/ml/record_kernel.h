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

// One dispatch of a kernel. The kernel's parameters are the surfaces, then the constants.
struct MlKernelDispatch {
    std::span<const u32> surfaces;  // the low halves of the buffers' descriptor handles
    std::span<const u32> constants;
    ThreadGroups groups;
    bool flushBefore = false;  // needed if the kernel reads what earlier ones have written
};

// Call this before recording the kernels of an initialization or an execution.
void BeginMetaCommandRecording(CommandList& list);
// Takes no lock, and allocates only when the list's memory has to grow.
void RecordMlKernelDispatch(CommandList& list, const MlKernel& kernel, const MlKernelDispatch& dispatch);

}  // namespace BRIVO

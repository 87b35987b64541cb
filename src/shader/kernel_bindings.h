#pragma once

#include <vector>

#include "base/types.h"

namespace BRIVO {

// What a kernel gets for a root argument that is a descriptor table. Kernels use only the table's first view.
enum class ViewBinding : u8 {
    AsGiven,         // the root argument
    ByAddress,       // the GPU address of the view's buffer
    ByBindingTable,  // the next entry of the kernel's binding table
};

// How root arguments become the arguments of an injected kernel, which knows nothing of root signatures. Root
// parameter 1 is the kernel's first argument, and so on. Parameter 0 belongs to the extension through which
// the application supplies the kernel.
struct KernelBindings {
    struct Argument {
        u32 rootOffset;
        u32 size;
        bool isViewTable;
        u32 kernelOffset;
    };
    // A constant value that the driver writes among the kernel's arguments.
    struct Patch {
        u32 offset;
        u32 value;
    };

    std::vector<Argument> arguments;  // by root parameter
    std::vector<Patch> patches;
    ViewBinding views = ViewBinding::AsGiven;
    bool takesHeapOffsets = false;    // the kernel names a view by its offset in the heap
    bool countsBindingTable = false;  // the kernel's descriptor says how many entries the table has
};

}  // namespace BRIVO

#pragma once

#include <vector>

#include "base/types.h"

namespace BRIVO {

// What a kernel gets for a root table of views: it takes the table's first view as one of its parameters.
enum class ViewBinding : u8 {
    AsGiven,         // the root argument
    ByAddress,       // the GPU address of the view's buffer
    ByBindingTable,  // the next entry of its binding table
};

// An injected kernel knows nothing of root signatures. This is how the root arguments become its own: root
// parameter 1 is its first, and so on; parameter 0 stands for the extension.
struct KernelBindings {
    struct Argument {
        u32 rootOffset;
        u32 size;
        bool isViewTable;
        u32 kernelOffset;
    };
    // A value that the kernel wants among its arguments.
    struct Patch {
        u32 offset;
        u32 value;
    };

    std::vector<Argument> arguments;  // by root parameter
    std::vector<Patch> patches;
    ViewBinding views = ViewBinding::AsGiven;
    bool takesHeapOffsets = false;    // in place of the bindless names of views
    bool countsBindingTable = false;  // its descriptor says how many entries there are
};

}  // namespace BRIVO

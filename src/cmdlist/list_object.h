#pragma once

#include "core/device.h"
#include "ddi/command_list.h"

namespace BRIVO {

// What the runtime has told the driver about a command list or bundle. `handle` must be the first member: it
// distinguishes the driver's own objects from those of the video module, which have the same kind of handle.
struct ListObject {
    HandleRecord* handle;
    Device& device;
    u64 runtimeHandle;
    ddi::CommandListType type;
    u32 engines;  // ddi::CommandListEngines
    u64 identifier;
    u32 listFlags;
};

}  // namespace BRIVO

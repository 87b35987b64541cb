#pragma once

#include "core/device.h"
#include "ddi/command_list.h"

namespace BRIVO {

// What command lists and bundles have in common: what the runtime said of them. The address of the handle
// comes first: objects of the video module can stand behind such handles too, and they begin otherwise.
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

#pragma once

#include "base/handle.h"

namespace BRIVO {

// What follows the first two words of the object behind a handle; null without a handle or an object. It is
// for records with a fixed layout: the driver's own objects have none, and come from ObjectFromHandle.
inline void* GetHandleObjectMember(const HandleRecord* handle) {
    if (handle == nullptr || handle->object == nullptr) return nullptr;
    return static_cast<u64*>(handle->object) + 2;
}

}  // namespace BRIVO

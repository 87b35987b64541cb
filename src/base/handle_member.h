#pragma once

#include "base/handle.h"

namespace BRIVO {

// Returns the part of an object that follows its first 16 bytes; null without a handle or an object. Only for
// objects with a fixed layout, which the driver's own do not have: use ObjectFromHandle for those.
inline void* GetHandleObjectMember(const HandleRecord* handle) {
    if (handle == nullptr || handle->object == nullptr) return nullptr;
    return static_cast<u64*>(handle->object) + 2;
}

}  // namespace BRIVO

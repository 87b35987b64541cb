#pragma once

#include "core/device.h"

namespace BRIVO {

// Stands behind the handle of a protected session: a pass, as it is called now.
struct ProtectedSession {
    u64 reserved = 0;
    HandleRecord* handle;
};

void CreateProtectedSessionStub(Device& device, const void* arguments, HandleRecord* handle);
// Without `entries`: how many there are.
void FillProtectedSessionSupportFlags(Device& device, u32 node, u32* count, u64* entries);
u32 ProtectedSessionQueryStub(Device& device);

}  // namespace BRIVO

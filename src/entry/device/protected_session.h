#pragma once

#include "core/device.h"

namespace BRIVO {

// The object behind the handle of a protected session, which the runtime now calls a pass.
struct ProtectedSession {
    u64 reserved = 0;
    HandleRecord* handle;
};

void CreateProtectedSessionStub(Device& device, const void* arguments, HandleRecord* handle);
// Without `entries`, returns only their number.
void FillProtectedSessionSupportFlags(Device& device, u32 node, u32* count, u64* entries);
u32 ProtectedSessionQueryStub(Device& device);

}  // namespace BRIVO

#include "entry/device/protected_session.h"

#include <algorithm>

namespace BRIVO {

void CreateProtectedSessionStub(Device&, const void*, HandleRecord* handle) {
    CreateThroughRecord<ProtectedSession>(handle, ProtectedSession{.handle = handle});
}

void FillProtectedSessionSupportFlags(Device&, u32, u32* count, u64* entries) {
    constexpr u32 Count = 3;
    constexpr u64 Supported = 3;
    if (entries != nullptr) {
        std::fill_n(entries, *Require(count), Supported);
    } else if (count != nullptr) {
        *count = Count;
    }
}

u32 ProtectedSessionQueryStub(Device&) {
    return 2;
}

}  // namespace BRIVO

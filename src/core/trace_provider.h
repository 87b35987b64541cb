#pragma once

#include "platform/tracing.h"

// The driver's event-tracing provider: one registration for the whole process. It writes no events.

namespace BRIVO {

inline constexpr platform::TraceGuid TraceProviderGuid = {0x3B, 0x7E, 0x52, 0xC9, 0x14, 0xA6, 0x8D, 0x4F,
                                                          0x9C, 0x21, 0x6E, 0xD0, 0x47, 0xB8, 0x35, 0xFA};

// What a session has asked for.
struct TraceSession {
    bool isEnabled = false;
    u8 level = 0;
    u64 keywords = 0;  // 0: all

    bool operator==(const TraceSession&) const = default;
};

// Replaces an earlier registration.
void RegisterTraceProvider();
// Ends the registration, whichever device made it.
void UnregisterTraceProvider();
TraceSession CurrentTraceSession();  // nothing uses it yet

}  // namespace BRIVO

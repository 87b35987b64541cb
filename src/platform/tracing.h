#pragma once

#include <array>

#include "base/types.h"
#include "platform/export.h"

// Event tracing: a provider registers under its GUID, and hears when a session turns it on or off.

namespace platform {

using TraceGuid = std::array<u8, 16>;

enum class TraceControl : u32 { Disable = 0, Enable = 1 };

// Runs on the session's thread, never after the provider was unregistered. It must call nothing of this file.
using TraceCallback = void(TraceControl control, u8 level, u64 matchAnyKeywords);

// The handle of the registration: never 0.
PLATFORM_API u64 RegisterTraceProvider(const TraceGuid& provider, TraceCallback* callback);
PLATFORM_API void UnregisterTraceProvider(u64 registration);

namespace control {

// What a session does; the driver never calls it. Answers how many registrations heard of it.
PLATFORM_API std::size_t ControlTracing(const TraceGuid& provider, TraceControl control, u8 level = 0,
                                        u64 matchAnyKeywords = 0);

}  // namespace control
}  // namespace platform

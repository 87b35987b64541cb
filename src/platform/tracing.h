#pragma once

#include <array>

#include "base/types.h"
#include "platform/export.h"

// Event tracing: a provider registers under its GUID, and is called when a session turns it on or off.

namespace platform {

using TraceGuid = std::array<u8, 16>;

enum class TraceControl : u32 { Disable = 0, Enable = 1 };

// Runs on the session's thread while the provider is registered. It must not call functions of this file.
using TraceCallback = void(TraceControl control, u8 level, u64 matchAnyKeywords);

// Returns the handle of the registration, which is never 0.
PLATFORM_API u64 RegisterTraceProvider(const TraceGuid& provider, TraceCallback* callback);
PLATFORM_API void UnregisterTraceProvider(u64 registration);

namespace control {

// Does what a tracing session would; the driver never calls it. Returns how many registrations were notified.
PLATFORM_API std::size_t ControlTracing(const TraceGuid& provider, TraceControl control, u8 level = 0,
                                        u64 matchAnyKeywords = 0);

}  // namespace control
}  // namespace platform

#include "platform/tracing.h"

#include <map>
#include <mutex>

namespace platform {

namespace {

struct Registration {
    TraceGuid provider;
    TraceCallback* callback;
};

// Guards the registrations and the last handle. Held during callbacks, so that none runs after its
// registration has ended.
std::mutex mutex;
std::map<u64, Registration> registrations;
u64 lastHandle = u64{1} << 32;

}  // namespace

u64 RegisterTraceProvider(const TraceGuid& provider, TraceCallback* callback) {
    const std::lock_guard lock(mutex);
    registrations[++lastHandle] = {provider, callback};
    return lastHandle;
}

void UnregisterTraceProvider(u64 registration) {
    const std::lock_guard lock(mutex);
    registrations.erase(registration);
}

std::size_t control::ControlTracing(const TraceGuid& provider, TraceControl control, u8 level,
                                    u64 matchAnyKeywords) {
    const std::lock_guard lock(mutex);
    std::size_t count = 0;
    for (const auto& [handle, registration] : registrations) {
        if (registration.provider != provider) continue;
        registration.callback(control, level, matchAnyKeywords);
        ++count;
    }
    return count;
}

}  // namespace platform

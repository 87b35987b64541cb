#include "core/trace_provider.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace BRIVO {

namespace {

// Devices may be created and destroyed on several threads at once.
std::mutex mutex;  // guards registration
u64 registration = 0;

// Atomic, because taking `mutex` on the session's thread could deadlock.
std::atomic<bool> isEnabled;
std::atomic<u8> enabledLevel;
std::atomic<u64> keywords;

void OnControl(platform::TraceControl control, u8 level, u64 matchAnyKeywords) {
    if (control == platform::TraceControl::Enable) {
        keywords = matchAnyKeywords == ~u64{0} ? 0 : matchAnyKeywords;
        enabledLevel = level;
        isEnabled = true;
    } else if (control == platform::TraceControl::Disable) {
        keywords = 0;
        isEnabled = false;
    }
}

void EndRegistration() {
    if (registration != 0) platform::UnregisterTraceProvider(std::exchange(registration, 0));
    keywords = 0;
    isEnabled = false;
}

}  // namespace

void RegisterTraceProvider() {
    const std::lock_guard lock(mutex);
    EndRegistration();
    registration = platform::RegisterTraceProvider(TraceProviderGuid, OnControl);
}

void UnregisterTraceProvider() {
    const std::lock_guard lock(mutex);
    EndRegistration();
}

TraceSession CurrentTraceSession() {
    return {isEnabled, enabledLevel, keywords};
}

}  // namespace BRIVO

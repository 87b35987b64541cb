#pragma once

#include "core/performance.h"

namespace BRIVO {

// The driver's entries, by the slots that performance tools know.
extern const PerformanceCalls PerformanceToolCalls;

}  // namespace BRIVO

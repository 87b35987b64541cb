#pragma once

#include "core/performance.h"

namespace BRIVO {

// The driver's entries for performance tools, in the slots that the tools expect.
extern const PerformanceCalls PerformanceToolCalls;

}  // namespace BRIVO

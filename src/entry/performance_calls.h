#pragma once

#include "entry/slots.h"

namespace BRIVO {

// The functions that a GPU performance tool may call, by the slots that it knows. They are no part of the
// runtime's tables.
struct PerformanceCalls {
    static const EntryPoint ofDevices[9];
    static const EntryPoint ofLists[5];
    static const EntryPoint ofBundles[5];
    static const EntryPoint ofQueues[6];
};

}  // namespace BRIVO

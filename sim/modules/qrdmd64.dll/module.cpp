#include "sim/modules/performance_control.h"

// The stand-in metrics-discovery module: keeps what the driver offers.

namespace {

sim::DiscoveryControl control;

}  // namespace

extern "C" [[gnu::visibility("default")]] u32 OpenPerformanceInterface(
    const siblings::OpenPerformanceArguments* arguments) {
    control.interface = arguments->interface;
    return 0;
}

extern "C" [[gnu::visibility("default")]] sim::DiscoveryControl* GetControl() {
    return &control;
}

#pragma once

#include <stdexcept>

#include "platform/module.h"
#include "siblings/performance.h"

// What a test can see and change of the stand-in modules of GPU performance tools.

namespace sim {

// For qrdml64.dll, the metrics module. Each query has 8 bytes: its begin writes 1 to them, and its end 2.
struct CounterControl {
    u64 versionAndClass = 0;  // of the last context
    int contexts = 0;
    int queries = 0;
    int handles = 0;
    bool refusesCommands = false;
    bool refusesSubmissions = false;
    siblings::PerformanceCommand last{};
};

// For qrdmd64.dll, the metrics-discovery module: what the driver offered last.
struct DiscoveryControl {
    const siblings::PerformanceInterfaceBlock* interface = nullptr;
};

template <class Control>
Control& PerformanceModule(const char* name) {
    static const platform::Module module = platform::Module::Load(name);
    auto* entry = module.Entry<Control*()>("GetControl");
    if (entry == nullptr) throw std::runtime_error("A performance module cannot be found.");
    return *entry();
}
inline CounterControl& Counters() {
    return PerformanceModule<CounterControl>("qrdml64.dll");
}
inline DiscoveryControl& Discovery() {
    return PerformanceModule<DiscoveryControl>("qrdmd64.dll");
}

}  // namespace sim

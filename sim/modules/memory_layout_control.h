#pragma once

#include <atomic>
#include <mutex>
#include <stdexcept>
#include <vector>

#include "platform/module.h"
#include "siblings/skm.h"

// What a test can see and change of the stand-in memory-layout module.

namespace sim {

// The `driverProtection` with which the module reserves the range of an auxiliary surface. No tiles are ever
// mapped there, so the kernel-mode driver provides memory with the range.
inline constexpr u64 RangeWithMemory = 1;
inline bool NeedsRangeWithMemory(const siblings::SkmResourceInfo& layout) {
    return (layout.flags0 & (siblings::SkmFlags0::HierarchicalDepth | siblings::SkmFlags0::Compression)) != 0;
}

struct MemoryLayoutControl {
    // Features in the front end's feature table have no switch here.
    struct Switches {
        u32 contextFeatures = 0;       // read when an adapter opens
        bool largePages = false;       // a size unit of 2 MiB for GPU-only surfaces of at least 2 MiB
        bool translationTable = true;  // devices get one
    };

    struct Counts {
        std::atomic<int> clients;
        std::atomic<int> layouts;
        std::atomic<int> translationTables;
        std::atomic<int> ranges;  // reserved through translation tables
        int Total() const { return clients + layouts + translationTables + ranges; }
    };

    enum class Failure : u32 { None, Answer, Throw };

    Switches switches;
    Counts alive;

    // When not 0, every new queue first writes the dwords 1 to 7 there, through the callbacks for GPU
    // commands.
    std::atomic<u64> initialWorkAddress = 0;

    // Which of the next calls fails, counted from 1. Calls that cannot fail do not count.
    std::atomic<u32> callsToFailure = 0;
    std::atomic<Failure> failure = Failure::None;

    // What the module received, as long as `records` is set.
    struct Log {
        std::vector<siblings::SkmLayoutDescription> descriptions;
        std::vector<siblings::SkmResidencyNotification> notifications;  // without their lists
        std::vector<siblings::SkmMapRequest> mappings;
        std::vector<siblings::SkmUnmapRequest> unmappings;
        u32 flushes = 0;
    };
    std::atomic<bool> records = false;
    std::mutex mutex;
    Log log;
    siblings::InitializeSkmArguments lastInitialization{};

    void FailCall(u32 number, Failure how = Failure::Answer) {
        failure = how;
        callsToFailure = number;
    }

    // Resets the log and everything that a test can set.
    void Reset() {
        FailCall(0, Failure::None);
        records = false;
        initialWorkAddress = 0;
        std::lock_guard lock(mutex);
        switches = {};
        log = {};
    }
};

using MemoryLayoutControlEntry = MemoryLayoutControl*();

// Loads the module if no adapter has loaded it yet, and keeps it loaded.
inline MemoryLayoutControl& MemoryLayout() {
    static const platform::Module module = [] {
        platform::Module loaded = platform::Module::Load("qrdskm64.dll");
        if (!loaded) throw std::runtime_error("The memory-layout module cannot be found.");
        return loaded;
    }();
    return *module.Entry<MemoryLayoutControlEntry>("SkmControl")();
}

}  // namespace sim

#pragma once

#include <atomic>
#include <mutex>
#include <stdexcept>
#include <vector>

#include "platform/module.h"
#include "siblings/skm.h"

// What a test sees of the memory-layout module, and how it makes the module behave otherwise.

namespace sim {

// What the module tells the kernel-mode driver in the `driverProtection` of a range that it reserves for an
// auxiliary surface: no tiles are ever mapped there, so it comes with memory.
inline constexpr u64 RangeWithMemory = 1;
inline bool NeedsRangeWithMemory(const siblings::SkmResourceInfo& layout) {
    return (layout.flags0 & (siblings::SkmFlags0::HierarchicalDepth | siblings::SkmFlags0::Compression)) != 0;
}

struct MemoryLayoutControl {
    // What the front end's feature table says needs no switch here.
    struct Switches {
        u32 contextFeatures = 0;  // read when an adapter opens
        bool largePages = false;  // surfaces from 2 MiB on that no processor sees have a size unit of 2 MiB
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

    // The n-th call from now that can fail does so, counted from 1.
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

    // As after loading, apart from what is alive.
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

// Loads the module when no adapter has, and keeps it loaded.
inline MemoryLayoutControl& MemoryLayout() {
    static const platform::Module module = [] {
        platform::Module loaded = platform::Module::Load("qrdskm64.dll");
        if (!loaded) throw std::runtime_error("The memory-layout module cannot be found.");
        return loaded;
    }();
    return *module.Entry<MemoryLayoutControlEntry>("SkmControl")();
}

}  // namespace sim

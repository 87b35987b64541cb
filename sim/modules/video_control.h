#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <functional>
#include <stdexcept>
#include <vector>

#include "platform/module.h"
#include "siblings/video.h"
#include "sim/called_slot.h"

// What a test can see and change of the stand-in video module.

namespace sim {

struct VideoControl {
    static constexpr std::size_t Slots = 122;

    // Calls of each slot of the module's device-core table.
    std::array<std::atomic<int>, Slots> calls{};
    // What its entries return: a result or a private size.
    std::atomic<u64> answer = 0;
    std::atomic<bool> throws = false;    // every entry throws after counting the call
    std::function<void()> whileFilling;  // runs while its device-core table is half done
    // Called to fill each table except the device-core one, which the module always fills.
    std::function<HRESULT(u32 type, void* table, std::size_t size)> fillTable;
    u64 ddiVersion = 0;  // that OpenDxva12 got
    std::size_t deviceCoreSize = 0;
    void* libraryDestination = nullptr;  // where it was last told to serialize its part of a library
    u32 (*calledSlot)() = nullptr;       // returns the slot that the runtime is calling on this thread
    std::atomic<int> strayCalls = 0;     // calls of another slot than the one that the runtime called

    // Returns the slots that were called since the last TakeCalls, once for each call.
    std::vector<std::size_t> TakeCalls() {
        std::vector<std::size_t> slots;
        for (std::size_t i = 0; i < Slots; ++i)
            slots.insert(slots.end(), static_cast<std::size_t>(calls[i].exchange(0)), i);
        return slots;
    }
    void Reset() {
        TakeCalls();
        answer = 0;
        strayCalls = 0;
        throws = false;
        whileFilling = nullptr;
        fillTable = nullptr;
    }
};

using VideoControlEntry = VideoControl*();

// Loads the module if no adapter has loaded it yet, and keeps it loaded.
inline VideoControl& Video() {
    static const platform::Module module = platform::Module::Load("qrd12dxva64.dll");
    auto* entry = module.Entry<VideoControlEntry>("GetVideoControl");
    if (entry == nullptr) throw std::runtime_error("The video module cannot be found.");
    entry()->calledSlot = CalledSlot::Current;
    return *entry();
}

}  // namespace sim

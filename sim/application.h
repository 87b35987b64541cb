#pragma once

#include "sim/buffer.h"
#include "sim/command_list.h"

namespace sim {

// The objects that an application needs to record command lists, and a buffer for them to write to.
struct Application {
    explicit Application(Runtime& host, const FrontEnd& frontEnd = {},
                         ddi::DdiVersion version = Device::Newest)
        : runtime(host), adapter(runtime, frontEnd), device(adapter, version) {}

    // Runs the lists and returns the errors that the driver has reported for the device.
    std::vector<HRESULT> Execute(std::initializer_list<const CommandList*> lists) const {
        queue.Execute(lists);
        return runtime.TakeErrors(device.RuntimeHandle());
    }

    Runtime& runtime;
    Adapter adapter;
    Device device;
    Buffer buffer{runtime, 1 << 20};
    CommandAllocator allocator{device};
    CommandPool pool{device, allocator};
    CommandQueue queue{device};
};

}  // namespace sim

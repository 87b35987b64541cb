#pragma once

#include "sim/application.h"
#include "sim/machine.h"
#include "sim/slots.h"

namespace bench {

using BRIVO::HandleRecord;

// An entry of the driver, looked up once and called without the checks of `sim::Device`.
template <const auto& Slot>
class Entry {
  public:
    explicit Entry(const sim::Device& device) : function_(device.Entry(Slot).function) {}

    template <class... Arguments>
    auto operator()(Arguments... arguments) const {
        return function_(arguments...);
    }

  private:
    decltype(std::declval<sim::Device>().Entry(Slot).function) function_;
};

// An application on a machine of its own, in which nothing is logged. Like the runtime, it calls the driver's
// entries directly.
struct Host {
    sim::Machine machine;
    sim::Runtime runtime;
    sim::Application app{runtime};
    sim::CommandList list{app.device, app.pool};

    const Entry<slot::CloseCommandList> close{app.device};
    const Entry<slot::ResetCommandList> reset{app.device};
    const Entry<slot::ExecuteCommandLists> execute{app.device};
    const Entry<slot::ResetCommandAllocator> resetAllocator{app.device};

    Host() {
        runtime.keepsLog = false;
        runtime.kernel.gpu.keepsCommands = false;
    }
    void Reset() {
        const ddi::ResetCommandListArguments arguments{.pool = app.pool.Handle()};
        resetAllocator(app.device.Handle(), app.allocator.Handle());
        reset(list.Handle(), &arguments);
    }
    void CloseAndExecute() {
        HandleRecord* const lists[] = {list.Handle()};
        close(list.Handle());
        execute(app.queue.Handle(), 1, lists);
    }
};

}  // namespace bench

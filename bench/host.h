#pragma once

#include "sim/application.h"
#include "sim/machine.h"

namespace bench {

using BRIVO::HandleRecord;

// An application on a machine of its own, in which nothing is logged. It calls the driver's entries as the
// runtime does, without the simulator's clients in between.
struct Host {
    sim::Machine machine;
    sim::Runtime runtime;
    sim::Application app{runtime};
    sim::CommandList list{app.device, app.pool};

    template <class... Parameters>
    using Entry = void (*)(HandleRecord*, Parameters...);
    template <class... Parameters>
    static Entry<Parameters...> Find(const sim::FunctionTable& table, std::size_t slot) {
        return table.Entry<void(HandleRecord*, Parameters...)>(slot).function;
    }
    template <class... Parameters>
    Entry<Parameters...> FindRecording(std::size_t slot) const {
        return Find<Parameters...>(app.device.commandList, slot);
    }
    const Entry<> close = FindRecording<>(0);
    const Entry<const void*> reset = FindRecording<const void*>(1);
    const Entry<u32, HandleRecord* const*> execute = Find<u32, HandleRecord* const*>(app.device.queue, 0);
    const Entry<HandleRecord*> resetAllocator = Find<HandleRecord*>(app.device.core, 32);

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

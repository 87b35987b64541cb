#pragma once

#include <cstring>
#include <optional>

#include "gpu/runtime_memory.h"
#include "sim/front_end.h"
#include "sim/modules/memory_layout_control.h"
#include "tests/fixture.h"

namespace BRIVO {

// Gives tests a RuntimeMemory without a device. Binds the runtime's callbacks and the memory-layout module as
// a device does.
class DeviceMemory {
  public:
    struct Options {
        bool sharesAddresses = false;
        u32 interfaceVersion = ddi::Interface80;
    };

    explicit DeviceMemory(sim::Runtime& runtime) : DeviceMemory(runtime, Options{}) {}
    DeviceMemory(sim::Runtime& runtime, const Options& options)
        : frontEnd_(options.sharesAddresses ? sim::FrontEnd().ShareAddresses() : sim::FrontEnd()),
          layouts_(frontEnd_.Block()),
          switches_(DecodeHardwareSwitches(frontEnd_.Block())),
          memory_({.runtimeDevice = runtime.NewHandle(),
                   .kernel = &runtime.kernelCallbacks,
                   .coreLayer = &runtime.coreLayerCallbacks,
                   .version = {u64{options.interfaceVersion} << 32},
                   .layouts = layouts_.client,
                   .block = &frontEnd_.Block(),
                   .switches = &switches_}) {
        const siblings::SkmDeviceBinding binding{.pagingQueue = memory_.PagingQueue()};
        siblings::SkmBindDescription description{.binding = &binding};
        layouts_.client->operations->BindDevice(layouts_.client, &description);
        std::memcpy(&frontEnd_.Block().resourceWindow, description.addressSpace, ddi::AddressSpaceSize);
    }

    operator const RuntimeMemory&() const { return memory_; }
    const RuntimeMemory* operator->() const { return &memory_; }

  private:
    struct Layouts {
        explicit Layouts(const ddi::FrontEndAdapterBlock& block)
            : module(platform::Module::Load("qrdskm64.dll")) {
            siblings::InitializeSkmArguments arguments{.features = block.features};
            std::memcpy(arguments.platform, &block.platform, sizeof arguments.platform);
            module.Entry<siblings::InitializeSkmEntry>("InitializeSkm")(&arguments, &client);
        }
        ~Layouts() { module.Entry<siblings::SkmAdapterDestroyEntry>("SkmAdapterDestroy")(&client); }
        platform::Module module;
        siblings::SkmClient* client = nullptr;
    };

    sim::FrontEnd frontEnd_;
    Layouts layouts_;
    HardwareSwitches switches_;
    RuntimeMemory memory_;
};

using GpuTest = sim::SimulatorTest;

}  // namespace BRIVO

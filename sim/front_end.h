#pragma once

#include "ddi/front_end_block.h"
#include "sim/gpu/on_chip_memory.h"
#include "sim/switches.h"

namespace sim {

// What the front-end module passes for one modern adapter: every interface version, and GPU addresses mapped
// by the kernel-mode driver. Tests change single switches and words with `With`.
class FrontEnd : public ddi::OpenAdapterPrivateData {
  public:
    FrontEnd();

    ddi::FrontEndAdapterBlock& Block() { return adapters[0]; }

    FrontEnd& With(Switch which, bool on = true);
    FrontEnd& Without(Switch which) { return With(which, false); }
    FrontEnd& With(BlockWord word, u32 value);

    // The on-chip memory of the GPU that the front end describes.
    OnChipMemory OnChip() const;

    // Describes a GPU that accesses the processor's memory under the same addresses.
    FrontEnd& ShareAddresses() {
        return Without(Switch::MapsGpuAddresses).With(Switch::SharesSystemAddresses);
    }
};

}  // namespace sim

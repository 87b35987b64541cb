#pragma once

#include "ddi/front_end_block.h"

namespace sim {

// What the front-end module hands over for one modern adapter: every interface version, GPU addresses mapped
// by the kernel-mode driver. Tests change single fields by their offset in the adapter block.
class FrontEnd : public ddi::OpenAdapterPrivateData {
  public:
    FrontEnd();

    ddi::FrontEndAdapterBlock& Block() { return adapters[0]; }

    template <class T>
    FrontEnd& Set(std::size_t offset, T value) {
        base::Store<T>(&Block(), offset, value);
        return *this;
    }
    FrontEnd& SetBit(std::size_t offset, unsigned position, bool on = true) {
        return Set(offset, base::WithField(Block().Word(offset), position, 1, on));
    }

    // Memory of the processor is memory of the GPU, under the same addresses.
    FrontEnd& ShareAddresses() { return SetBit(620, 20, false).SetBit(620, 21); }
};

}  // namespace sim

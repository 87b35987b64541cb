#pragma once

#include <string>

#include "ddi/adapter.h"
#include "platform/module.h"

namespace sim {

// Loads the driver module and calls its exported function, as the front-end module does.
class Driver {
  public:
    // The module's file on the host.
    static std::string File();

    explicit Driver(const std::string& file = File());
    HRESULT OpenAdapter(ddi::OpenAdapterArguments* arguments) const { return open_(arguments); }

  private:
    platform::Module module_;
    ddi::OpenAdapterEntry* open_;
};

}  // namespace sim

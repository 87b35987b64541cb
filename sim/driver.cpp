#include "sim/driver.h"

#include <stdexcept>

#include "platform/path.h"

namespace sim {

std::string Driver::File() {
    return DRIVER_FILE;
}

Driver::Driver()
    : module_(platform::Module::Load(platform::SystemPath(DRIVER_FILE))),
      open_(module_.Entry<ddi::OpenAdapterEntry>("OpenAdapter_Vesk")) {
    if (open_ == nullptr) throw std::runtime_error("The driver module " DRIVER_FILE " cannot be loaded.");
}

}  // namespace sim

#include "sim/driver.h"

#include <stdexcept>

#include "platform/path.h"

namespace sim {

std::string Driver::File() {
    return DRIVER_FILE;
}

Driver::Driver(const std::string& file)
    : module_(platform::Module::Load(platform::SystemPath(file))),
      open_(module_.Entry<ddi::OpenAdapterEntry>("OpenAdapter_Vesk")) {
    if (open_ == nullptr) throw std::runtime_error("The driver module " + file + " cannot be loaded.");
}

}  // namespace sim

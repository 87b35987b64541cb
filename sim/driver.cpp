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
    // Loading takes far longer than most scenarios, above all with sanitizers, so the usual module stays
    // loaded.
    if (file == File())
        static const platform::Module kept = platform::Module::Load(platform::SystemPath(file));
}

}  // namespace sim

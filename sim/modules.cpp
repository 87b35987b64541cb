#include "sim/modules.h"

#include "platform/control.h"

namespace sim {

void InstallModules() {
    platform::control::SetModuleFolders({MODULE_FOLDER});
}

}  // namespace sim

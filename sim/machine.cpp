#include "sim/machine.h"

#include <cstdlib>
#include <system_error>

#include "platform/control.h"

namespace sim {

namespace {

std::filesystem::path MakeTemporaryFolder() {
    std::string pattern = std::filesystem::temp_directory_path() / "machine-XXXXXX";
    if (mkdtemp(pattern.data()) == nullptr) {
        throw std::system_error(errno, std::generic_category(), "no temporary folder");
    }
    return pattern;
}

}  // namespace

Machine::Machine() : driveC_(MakeTemporaryFolder()) {
    platform::control::Reset();
    platform::control::SetDriveFolder('C', driveC_.string());
    platform::control::SetModuleFolders({ModuleFolder()});
}

Machine::~Machine() {
    platform::control::Reset();
    std::error_code ignored;
    std::filesystem::remove_all(driveC_, ignored);
}

std::string Machine::ModuleFolder() {
    return MODULE_FOLDER;
}

}  // namespace sim

#ifdef __SANITIZE_ADDRESS__
// The leak checker stumbles over the thread-local data of modules that were loaded and unloaded many times.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
#endif

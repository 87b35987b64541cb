#include "siblings/load.h"

#include <string>

#include "platform/path.h"

namespace siblings {

namespace {

std::string PathBesideTheDriver(std::string_view name) {
    static const char inThisModule = 0;
    return platform::FolderOfModuleAt(&inThisModule) + std::string(name);
}

}  // namespace

bool AreBesideTheDriver(const ddi::FrontEndAdapterBlock& block) {
    return (block.moduleSwitches & ddi::ModuleSwitches::BesideTheDriver) != 0;
}

platform::Module LoadDriverStoreLibrary(const ddi::FrontEndAdapterBlock& block, std::string_view name) {
    return platform::Module::Load(AreBesideTheDriver(block) ? PathBesideTheDriver(name) : std::string(name));
}

i64 GetModuleFileStamp(const ddi::FrontEndAdapterBlock& block, std::string_view name) {
    return platform::ModificationTime(AreBesideTheDriver(block) ? PathBesideTheDriver(name)
                                                                : platform::PathOfLoadedModule(name));
}

}  // namespace siblings
